/*
 * Checks how a model reference is resolved to a service and a model, and which search mode follows
 * from that service. One added service, `lab`, is handed to `parseModel` throughout, while the
 * ChatGPT, platform and outside agent services are found without being in that list. The search
 * cases use the same service objects and vary only wire and search.
 */
import { expect, test } from 'vitest';
import type { ApiService } from './api-services.ts';
import {
  chatgptService,
  cliDriverId,
  parseModel,
  platformModel,
  platformService,
} from './model-refs.ts';
import { searchMode } from './search-mode.ts';

const lab: ApiService = {
  id: 'lab',
  name: 'Our laboratory',
  baseUrl: 'http://10.0.0.2:8000/v1',
  wire: 'responses',
  search: true,
  models: [],
};
/**
 * `parseCliModel` builds such a service anew from the id, so results are compared by value and not
 * by identity.
 */
const claude = { id: 'cli.claude', name: 'cli.claude', wire: 'cli', search: false } as const;

// Only the first slash divides: `lab/org/model` is the model `org/model` of `lab`. The empty model
// list of `lab` does not matter, since parsing never consults it.
test.each([
  ['', { service: chatgptService, model: null, ref: null }],
  [undefined, { service: chatgptService, model: null, ref: null }],
  ['gpt-5', { service: chatgptService, model: 'gpt-5', ref: 'chatgpt/gpt-5' }],
  ['chatgpt/', { service: chatgptService, model: null, ref: 'chatgpt/' }],
  [
    'sylvent.platform/mode/fast',
    { service: platformService, model: 'mode/fast', ref: 'sylvent.platform/mode/fast' },
  ],
  ['cli.claude/opus[1m]', { service: claude, model: 'opus[1m]', ref: 'cli.claude/opus[1m]' }],
  [
    'cli.claude/default',
    { service: claude, model: null, ref: 'cli.claude/default', defaultModel: true },
  ],
  ['lab/org/model', { service: lab, model: 'org/model', ref: 'lab/org/model' }],
])('the reference %j points to a model', (ref, target) => {
  expect(parseModel(ref, [lab])).toEqual(target);
});

// The driver id and the model name are checked separately: `cli.Claude/opus` fails on the first,
// `cli.claude/` on the second.
test.each([
  ['sylvent.platform/', '平台模型名称无效。'],
  ['cli.Claude/opus', 'Agent 框架模型名称无效。'],
  ['cli.claude/', 'Agent 框架模型名称无效。'],
  ['gone/gpt-5', '模型 gone/gpt-5 的服务商已经删除，请在设置的“模型服务”里重新选模型。'],
  ['lab/', '没有写模型名：lab/'],
])('the reference %j leads nowhere', (ref, message) => {
  expect(() => parseModel(ref, [lab])).toThrow(
    expect.objectContaining({ code: 'NO_CONNECTION', message }),
  );
});

test('a reference and a service id tell whose they are', () => {
  expect(['sylvent.platform/x', 'sylvent.platform', null].map(platformModel)).toEqual([
    true,
    false,
    false,
  ]);
  // `cliDriverId` takes the service id alone and cuts off the prefix.
  expect(['cli.codex', 'chatgpt', null].map(cliDriverId)).toEqual(['codex', null, null]);
});

test.each([
  ['ChatGPT', chatgptService, { automatic: 'native', native: 'native' }],
  ['a service that searches', lab, { automatic: 'native', native: 'native' }],
  ['a service that is translated', { ...lab, wire: 'chat' }, { automatic: 'host', native: 'none' }],
  ['an outside agent', claude, { automatic: 'host', native: 'none' }],
  [
    'an outside agent that searches',
    { ...claude, search: true },
    { automatic: 'native', native: 'native' },
  ],
] as const)('%s searches the web itself where it can', (_, service, { automatic, native }) => {
  // An empty setting means automatic. It falls back to the host's search where `native` gives
  // `none`, and a named provider such as `bocha` gives `host` for every service.
  const modeWith = (provider: string) => searchMode({ 'search.provider': provider }, service);
  expect([modeWith(''), modeWith('native'), modeWith('bocha')]).toEqual([
    automatic,
    native,
    'host',
  ]);
});
