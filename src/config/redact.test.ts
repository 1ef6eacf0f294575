import { expect, test } from 'vitest';
import { redact } from './redact.ts';

const person = { home: '/home/ada', user: 'ada' };

test.each([
  ['open /home/ada/thesis.tex', 'open ~/thesis.tex'],
  ['C:\\Users\\ada\\x, not Canada', 'C:\\Users\\<user>\\x, not Canada'],
  ['sk-abcdefgh1 is wrong, ask-me is not', '<key> is wrong, ask-me is not'],
  ['sent bearer abc.def to it', 'sent Bearer <token> to it'],
  ['Authorization: Basic dXNlcjpwYXNz', 'Authorization: <redacted>'],
  ['{"cookie":"a=1; b=2","n":1}', '{"cookie":"<redacted>","n":1}'],
  ['/x?api_key=abc&page=2', '/x?api_key=<redacted>&page=2'],
  ['password: hunter2 refused', 'password: <redacted> refused'],
  ['no route to http://eve:pa$$@localhost:1', 'no route to http://<redacted>@localhost:1'],
  ['to eve.l+x@mail.example.org.', 'to <email>.'],
  [`id ${'0123456789abcdef'.repeat(2)}`, 'id <id>'],
  ['🙂 '.repeat(200), `${'🙂 '.repeat(100)}…`],
  [undefined, ''],
])('%j is shown as %j', (text, shown) => {
  expect(redact(text, person)).toBe(shown);
});

test('a short name and a home at the root hide nothing', () => {
  expect(redact('li at /usr/li', { home: '/', user: 'li' })).toBe('li at /usr/li');
});

test('long texts take no longer than their length asks for', () => {
  const start = performance.now();
  for (const part of ['a', 'a.', 'a@', '@a-', 'key ', 'token: ', 'bearer ', '://a', 'ada']) {
    redact(part.repeat(1_000_000 / part.length), person);
  }
  expect(performance.now() - start).toBeLessThan(10_000); // minutes, if one of them went wrong
});
