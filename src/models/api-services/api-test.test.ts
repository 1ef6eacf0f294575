import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { ApiTestRequest } from '#api/api-test';
import { defaultSettings, type Settings } from '#config/setting-keys';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { ModelService, refuses } from '#stand-ins/model-service';
import { lastConnectionTest, testApi } from './api-test.ts';
import { saveServiceKey } from './service-keys.ts';

let home: AgentHome;
let service: ModelService;
beforeEach(async () => {
  home = await createAgentHome();
  service = await ModelService.start();
  // The listing succeeds with two models unless a test changes it, so the replies queued below
  // serve the questions to the model.
  service.models = { data: [{ id: 'a' }, { id: 'b' }] };
});
afterEach(async () => {
  await service.stop();
  await home.remove();
});

const key = 'the-key';

function run(input: ApiTestRequest, settings: Partial<Settings> = {}) {
  return testApi(home.environment, { settings: { ...defaultSettings(), ...settings }, input });
}

const replies = (body: object) => refuses(200, body);
/**
 * An empty list is enough to pass: the check asks whether the field is an array, not whether the
 * model said anything.
 */
const spoken = replies({ output: [] });
const said = replies({ choices: [] });
const noPath = refuses(404, '<html>Not found</html>');

test('a saved service is tested with what it lacks in the form', async () => {
  const mine = { id: 'mine', name: 'Mine', baseUrl: service.url, search: false } as const;
  const services = [{ ...mine, wire: 'chat', models: ['a'], defaultKey: 'work' } as const];
  // Saved under its name alone and not as the default, so the test passes only if the defaultKey
  // of the saved service leads to it.
  await saveServiceKey(home.environment, { id: 'mine', keyId: 'work', key, isDefault: false });
  service.reply(said);
  expect(await run({ id: 'mine' }, { 'connection.services': services })).toEqual({
    baseUrl: service.url,
    wire: 'chat',
    models: { ok: true, count: 2 },
    responses: { ok: true, model: 'a' },
  });
  // The listing comes first, then the question. Further fields of the requests, such as stream,
  // are ignored by this comparison.
  expect(service.requests).toMatchObject([
    { method: 'GET', path: '/v1/models', headers: { authorization: `Bearer ${key}` } },
    {
      method: 'POST',
      path: '/v1/chat/completions',
      body: { model: 'a', messages: [{ role: 'user', content: '只回复：好' }], max_tokens: 16 },
    },
  ]);
});

describe('which wire a service speaks is found out', () => {
  // A 404 lets the next wire have its turn, while a 401 ends the search after one attempt, since
  // another wire would send the same key.
  test.each([
    ['Responses', [spoken], { detectedWire: 'responses', attempts: ['Responses 通过'] }],
    [
      'Chat Completions',
      [noPath, said],
      { detectedWire: 'chat', attempts: ['Responses 未通过', 'Chat Completions 通过'] },
    ],
    ['neither', [noPath, noPath], { attempts: ['Responses 未通过', 'Chat Completions 未通过'] }],
    ['it does not let us in', [refuses(401, {})], { attempts: ['Responses 未通过'] }],
  ])('%s', async (_, steps, detection) => {
    for (const step of steps) service.reply(step);
    // Taking out the other fields leaves attempts and detectedWire in found, so a detectedWire
    // that shouldn't be there fails the comparison.
    const { wire, models, responses, baseUrl, ...found } = await run({
      baseUrl: service.url,
      key,
      model: 'a',
      autoDetect: true,
    });
    expect(found).toEqual(detection);
    // Where nothing was detected, the wire stays what the request was read as, here the last
    // fallback.
    expect(wire).toBe(found.detectedWire ?? 'responses');
  });
});

describe('somebody who sets up a service learns', () => {
  // Both of the first two are a 404 on the same route; the word "Model" in the error, in whatever
  // case, makes the difference. The last two come with status 200 and fail by their body: one
  // reports an error beside a valid list, the other has the list of the other wire.
  test.each([
    [
      'that the model is not there',
      refuses(404, { error: { message: 'No such Model' } }),
      '所选模型',
    ],
    ['that there is no such interface', noPath, '当前地址没有 Responses 接口'],
    ['that the quota is used up', refuses(429, {}), '额度用完'],
    ['that it failed', replies({ error: { code: 5 }, output: [] }), '模型接口在回复中报告了错误。'],
    ['that it speaks another language', replies({ choices: [] }), '缺少所选接口的回复字段'],
  ])('%s', async (_, step, error) => {
    service.reply(step);
    const { responses } = await run({ baseUrl: service.url, key, model: 'a' });
    expect(responses).toMatchObject({ ok: false, error: expect.stringContaining(error) });
  });

  test('what the service said, but not the key', async () => {
    service.reply(refuses(403, `Wrong key: ${key}`));
    const { responses } = await run({ baseUrl: service.url, key, model: 'a' });
    const responsePreview = { text: 'Wrong key: [已隐去]', truncated: false };
    expect(responses).toMatchObject({ ok: false, model: 'a', responsePreview });
    // The listing succeeded, so raw holds the one failure of the question. The address is cut down
    // to its origin, without the /v1 path.
    expect(lastConnectionTest()).toMatchObject({
      baseUrl: new URL(service.url).origin,
      raw: [expect.stringContaining('HTTP 403')],
    });
  });

  test('what is missing', async () => {
    await expect(run({ baseUrl: 'file:///etc/passwd', key })).rejects.toThrow('http(s)');
    await expect(run({ baseUrl: service.url })).rejects.toThrow('还没有 API 密钥。');
    // A missing address or key rejects the whole test, but a missing model merely skips the
    // question.
    const { responses } = await run({ baseUrl: service.url, key });
    expect(responses).toMatchObject({ ok: false, skipped: true });
  });
});
