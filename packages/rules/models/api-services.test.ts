/*
 * Pins the limits of the service and agent settings, whose validators accept or refuse a value as
 * a whole, and the names under which keys are stored.
 */
import { expect, test } from 'vitest';
import { serviceKey, validCliAgents, validServices } from './api-services.ts';

/**
 * Valid without any optional field, so each refused case below differs in the one thing it names.
 * The model names cover the less usual characters.
 */
const service = {
  id: 'lab',
  name: 'Our laboratory',
  baseUrl: 'http://10.0.0.2:8000/v1',
  wire: 'chat',
  search: false,
  models: ['qwen3:32b', 'org/model@v1+x[1m]'],
};
/**
 * One more than maxServices; without its first element the list sits exactly at the limit.
 */
const many = Array.from({ length: 51 }, (_, index) => ({ ...service, id: `lab-${index}` }));

// The id `chatgpt` is refused for a service but allowed for a key within one, and a revision may
// be 0.
test.each([
  ['none', [], true],
  ['fifty', many.slice(1), true],
  [
    'one with everything',
    [
      {
        ...service,
        disabledModels: ['gpt-5'],
        keys: [
          { id: 'chatgpt', name: 'Mine' },
          { id: 'b', name: 'Hers', revision: 0 },
        ],
        defaultKey: null,
      },
    ],
    true,
  ],
  ['fifty-one', many, false],
  ['two of one id', [service, { ...service, name: 'Another' }], false],
  ['one that calls itself ChatGPT', [{ ...service, id: 'chatgpt' }], false],
  ['one with a dot in its id', [{ ...service, id: 'cli.codex' }], false],
  ['one with a blank name', [{ ...service, name: ' ' }], false],
  ['one on this disk', [{ ...service, baseUrl: 'file:///etc/passwd' }], false],
  ['one that lists a model twice', [{ ...service, models: ['a', 'a'] }], false],
  ['one with a model that has a blank', [{ ...service, models: ['gpt 5'] }], false],
  [
    'two keys of one id',
    [
      {
        ...service,
        keys: [
          { id: 'a', name: 'A' },
          { id: 'a', name: 'B' },
        ],
      },
    ],
    false,
  ],
  ['one that is null', [service, null], false],
  ['a map', { lab: service }, false],
])('the services are right or wrong as a whole: %s', (_, services, isValid) => {
  expect(validServices(services)).toBe(isValid);
});

// Ids are lower case and `enabled` is required. A path may hold blanks and backslashes but no line
// break, and 501 characters are one too many.
test.each([
  [{}, true],
  [
    { codex: { enabled: true }, 'my-agent': { enabled: false, customPath: 'C:\\Tools\\a b.exe' } },
    true,
  ],
  [{ Codex: { enabled: true } }, false],
  [{ codex: { customPath: '/usr/bin/codex' } }, false],
  [{ codex: { enabled: true, customPath: '/usr/bin/codex\nrm' } }, false],
  [{ codex: { enabled: true, customPath: 'a'.repeat(501) } }, false],
  [{ codex: null }, false],
  [[], false],
  [null, false],
])('the outside agents %j are right: %s', (agents, isValid) => {
  expect(validCliAgents(agents)).toBe(isValid);
});

// Neither id can contain a colon under the id rules, so the joined names stay distinct.
test('each key of a service has a credential of its own', () => {
  expect([serviceKey('lab'), serviceKey('lab', 'b')]).toEqual(['service:lab', 'service:lab:b']);
});
