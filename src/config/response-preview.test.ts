import { expect, test } from 'vitest';
import { modelResponsePreview } from './response-preview.ts';

test.each([
  ['the key', 'invalid key: a/b"c!', 'invalid key: [已隐去]!'],
  ['the key in an address', '<a href="/?k=a%2Fb%22c">', '<a href="/?k=[已隐去]">'],
  ['the key in JSON', '{"key":"a/b\\"c"}', '{"key":"[已隐去]"}'],
  [
    'headers',
    'HTTP/1.1 401\r\nSet-Cookie: a=b; c\r\nproxy-authorization :Basic x\r\ncookies: 2',
    'HTTP/1.1 401\r\nSet-Cookie: [已隐去]\r\nproxy-authorization :[已隐去]\r\ncookies: 2',
  ],
  [
    'what addresses carry',
    'see https://me:pw@a.test/b@c?d=e#f and "http:\\/\\/a.test\\/b#c", HTTPS://a.test/?',
    'see https://[已隐去]@a.test/b@c?[已隐去] and "http:\\/\\/a.test\\/b#[已隐去]", HTTPS://a.test/?[已隐去]',
  ],
  ['other secrets', 'password=hunter22', 'password=[已隐去]'],
  ['what turns the text around it', 'a\u202eb\u0000c\td', 'a\ufffdb\ufffdc\td'],
])('the preview of an answer hides %s', (_, raw, text) => {
  expect(modelResponsePreview(raw, 'a/b"c')).toEqual({ text, truncated: false });
});

test('a long answer is cut between characters', () => {
  const text = '😀'.repeat(2000);
  expect(modelResponsePreview(text, undefined)).toEqual({ text, truncated: false });
  expect(modelResponsePreview(`${text}a`, '')).toEqual({ text, truncated: true });
  const address = `https://a.test/?${'b'.repeat(19_975)}`;
  expect(modelResponsePreview(`${address} secret-key ${text}`, 'secret-key')).toEqual({
    text: 'https://a.test/?[已隐去] [已隐去] 😀',
    truncated: true,
  });
});

test('an empty answer has no preview', () => {
  expect([modelResponsePreview(' \n', 'key'), modelResponsePreview(undefined, 'key')]).toEqual([
    null,
    null,
  ]);
});
