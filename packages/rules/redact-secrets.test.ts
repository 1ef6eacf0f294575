import { expect, test } from 'vitest';
import { redactSecrets } from './redact-secrets.ts';

const letters = 'abcdefghijklmnopqrstuvwxyz0123456789';
const awsKey = `AKIA${'B'.repeat(16)}`;

test.each([
  [
    'a private key',
    '-----BEGIN RSA PRIVATE KEY-----\nMII\n-----END RSA PRIVATE KEY-----\nand -----BEGIN PRIVATE KEY-----',
    '[已隐去]\nand -----BEGIN PRIVATE KEY-----',
  ],
  ['the key of a model service', `sk-proj-a_b-${letters}-c_d-e!`, '[已隐去]!'],
  ['a GitHub token', `ghs_${letters}, github_pat_11_${letters}`, '[已隐去], [已隐去]'],
  ['an AWS key', `${awsKey} ${awsKey}Q`, `[已隐去] ${awsKey}Q`],
  ['a Google key', `AIza${letters.slice(0, 34)}- next`, '[已隐去] next'],
  ['a Slack token', 'xoxb-123456-abcdef', '[已隐去]'],
  ['a web token', 'eyJhbGciOiJI.eyJzdWIiOiIx.SflKxwRJSM', '[已隐去]'],
  ['an account key', `vontrel_${letters}`, '[已隐去]'],
  ['a header', 'authorization: bearer  abcdefghij0123456789', 'authorization: bearer  [已隐去]'],
  ['a setting', "{'API-Key' : 'abcdef', n: 1}", "{'API-Key' : '[已隐去]', n: 1}"],
  ['a variable', 'AWS_SECRET_ACCESS_KEY=wJalrXUtnFEMI', 'AWS_SECRET_ACCESS_KEY=[已隐去]'],
  ['words', 'sk-learn, task-0123456789abcdefgh, tokens: 123456, token: 12345, pwd', null],
])('%s is recognized', (_, text, redacted) => {
  const count = redacted?.match(/已隐去/g)?.length ?? 0;
  expect(redactSecrets(text)).toEqual({ text: redacted ?? text, count });
});

test('a long text of mere beginnings takes no time', () => {
  const started = performance.now();
  for (const start of ['sk-', 'eyJ-', 'token ', '-----BEGIN PRIVATE KEY-----']) {
    redactSecrets(start.repeat(100_000 / start.length));
  }
  expect(performance.now() - started).toBeLessThan(5000);
});
