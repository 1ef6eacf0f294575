import { afterEach, beforeEach, expect, test } from 'vitest';
import { defaultSettings, type Settings } from '#config/setting-keys';
import type { ApiWire } from '#rules/models/api-services';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { ModelService, refuses } from '#stand-ins/model-service';
import { saveServiceKey } from './api-services/service-keys.ts';
import { completePluginPrompt, type PluginPrompt } from './plugin-prompt.ts';
import type { PlatformModels } from './sources.ts';

let home: AgentHome;
let service: ModelService;
beforeEach(async () => {
  home = await createAgentHome();
  service = await ModelService.start();
  // Has to be the id that `complete` gives its service; without a key, `openAccess` throws and no
  // request goes out.
  await saveServiceKey(home.environment, { id: 'mine', key: 'the-key' });
});
afterEach(async () => {
  await service.stop();
  await home.remove();
});

/**
 * A prompt that names no `model` ends at `mine/a`, as the first service with a key and a model.
 * The wire belongs to `mine` alone: the platform test passes `chat` and still expects
 * `/v1/responses`.
 */
function complete(wire: ApiWire, prompt: PluginPrompt, platform?: PlatformModels) {
  const mine = { id: 'mine', name: 'Mine', baseUrl: service.url, search: false };
  const services = [{ ...mine, wire, models: ['a'] }];
  const settings: Settings = { ...defaultSettings(), 'connection.services': services };
  const { environment } = home;
  return completePluginPrompt({ environment, platform }, { settings, ...prompt });
}

// The inputs are uneven on purpose of the check: a missing role becomes `user`, the number 5
// becomes `'5'`, a limit of 0 becomes 1024 and 9.6 becomes 10. In the first answer, ' Hel' and 'lo
// ' are joined and trimmed to 'Hello', while the parts without text add nothing.
test.each<[ApiWire, { prompt: PluginPrompt; answer: object; body: object }]>([
  [
    'responses',
    {
      prompt: {
        messages: [{ content: 'Hi' }, { role: 'assistant', content: 5 }],
        system: 'Be brief',
        maxTokens: 0,
      },
      answer: {
        output: [
          { type: 'reasoning' },
          { content: [{ type: 'output_text', text: ' Hel' }, { type: 'refusal' }] },
          { content: [{ type: 'text', text: 'lo ' }] },
        ],
      },
      body: {
        model: 'a',
        instructions: 'Be brief',
        input: [
          { role: 'user', content: 'Hi' },
          { role: 'assistant', content: '5' },
        ],
        max_output_tokens: 1024,
        store: false,
      },
    },
  ],
  [
    'chat',
    {
      prompt: { prompt: 'Hi', system: 'Be brief', maxTokens: 9.6 },
      answer: { choices: [{ message: { content: 'Hello' } }] },
      body: {
        model: 'a',
        messages: [
          { role: 'system', content: 'Be brief' },
          { role: 'user', content: 'Hi' },
        ],
        max_tokens: 10,
        stream: false,
      },
    },
  ],
])('a plugin is answered over %s', async (wire, { prompt, answer, body }) => {
  service.reply(refuses(200, answer));
  expect(await complete(wire, prompt)).toEqual({ text: 'Hello', model: 'mine/a' });
  expect(service.requests[0]?.body).toEqual(body);
});

test('a plugin is answered by the platform, whose connection is closed', async () => {
  const closed: unknown[] = [];
  const platform = {
    scope: async () => 'scope',
    require: async (model: string, scope: string) => ({ model: `${model} for ${scope}` }),
    connect: async (model: string, { taskId }: { taskId: string }) => ({
      baseUrl: service.url,
      env: { SYLVENT_API_KEY: 'token' },
      // Records the call, then fails, to show that a failing close does not cost the plugin its
      // answer.
      close() {
        closed.push([model, taskId]);
        throw new Error('Not settled yet');
      },
    }),
  } as unknown as PlatformModels;
  service.reply(refuses(200, { output: [], output_text: 'Hello' }));
  const answer = await complete('chat', { model: 'sylvent.platform/x', prompt: 'Hi' }, platform);
  expect(answer).toEqual({ text: 'Hello', model: 'sylvent.platform/x' });
  expect(service.requests).toMatchObject([
    {
      path: '/v1/responses',
      headers: { authorization: 'Bearer token' },
      body: { model: 'x for scope' },
    },
  ]);
  // The connection is opened with the model that `require` returned, not with the `x` that was
  // requested, though the answer keeps the reference as given.
  expect(closed).toEqual([['x for scope', expect.stringMatching(/^plugin-\d+-[a-z\d]{8}$/)]]);
});

// Only the first row gets as far as the service and its 401. The other two fail earlier, one for
// want of a model, the other because ChatGPT has no base URL to call.
test.each([
  ['the service refuses', 'mine/a', { code: 'LLM_PROXY_ERROR', status: 401 }],
  ['there is no model', 'chatgpt/', { code: 'NO_CONNECTION' }],
  ['only Codex reaches the model', 'chatgpt/a', { code: 'NO_CONNECTION' }],
])('a plugin learns that %s', async (_, model, error) => {
  service.reply(refuses(401, { error: { message: 'Wrong: the-key' } }));
  await expect(complete('chat', { model, prompt: 'Hi' })).rejects.toMatchObject(error);
});
