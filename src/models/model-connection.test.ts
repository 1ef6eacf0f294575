/*
 * Takes a model choice through `requireConnection` and `modelConnection` and checks what comes
 * out. For a service of the user a real agent turn follows against a local model server, over both
 * wires, to see that the key reaches the service but not the commands. For ChatGPT no turn runs;
 * the connection itself is compared, above all which Codex it names.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { startAgent } from '#agent/start-agent';
import { saveCredential } from '#config/credentials';
import { defaultSettings, type Settings } from '#config/setting-keys';
import type { ApiWire } from '#rules/models/api-services';
import { type AgentHome, createAgentHome } from '#stand-ins/agent-home';
import { ModelService, runs, says } from '#stand-ins/model-service';
import { modelConnection } from './model-connection.ts';
import { requireConnection } from './require-connection.ts';

let home: AgentHome;
beforeEach(async () => {
  home = await createAgentHome();
});
afterEach(() => home.remove());

describe('a turn with a service of the user', () => {
  let service: ModelService;
  beforeEach(async () => {
    service = await ModelService.start();
    // The id in this entry has to match the service `mine` in `runTurn`, or its key is not found.
    await saveCredential(home.environment, 'service:mine', 'key-of-mine');
  });
  afterEach(() => service.stop());

  // The target has to come first, as it goes into the connection and also names the model for the
  // agent. The connection stays open until the turn is done; `close` is optional.
  async function runTurn(wire: ApiWire) {
    const { environment } = home;
    const mine = { id: 'mine', name: 'My "own"', baseUrl: service.url, search: true };
    const services = [{ ...mine, wire, models: ['stand-in'] }];
    const settings: Settings = { ...defaultSettings(), 'connection.services': services };
    const target = await requireConnection({ environment }, { settings });
    const options = { settings, target, observeChat: true };
    const connection = await modelConnection({ environment }, options);
    const { done } = await startAgent({
      workspace: home.path('project'),
      directory: home.path('run'),
      prompt: 'Go',
      environment,
      connection,
      model: target.model,
    });
    const result = await done;
    connection.close?.();
    return { connection, result };
  }

  test.each([
    ['responses', '/v1/responses', { search: 'native' }],
    ['chat', '/v1/chat/completions', { search: 'host', chatUsage: expect.anything() }],
  ] as const)('is answered over %s, and commands do not see the key', async (wire, path, shown) => {
    // The first reply makes the agent run a command, the second ends the turn, hence two requests.
    // The second carries the output of the command, where `key: .` shows that the variable was
    // empty in its shell.
    service.reply(runs('echo "key: $SYLVENT_API_KEY."')).reply(says('Done.'));
    const { connection, result } = await runTurn(wire);
    expect(result).toMatchObject({ status: 'completed', summary: 'Done.' });
    expect(connection).toMatchObject(shown);
    const asked = { path, headers: { authorization: 'Bearer key-of-mine' } };
    expect(service.requests).toMatchObject([asked, asked]);
    expect(JSON.stringify(service.requests[1]?.body)).toContain('key: .');
  });
});

test('ChatGPT is left to Codex, or to the one that the user chose', async () => {
  const connect = async (environment: Record<string, string>) => {
    // The spaces around the path must be gone in the result, and the path counts although
    // `enabled` is false.
    const codex = { enabled: false, customPath: ' /opt/codex ' };
    const settings = { ...defaultSettings(), 'connection.cliAgents': { codex } };
    const status = { loggedIn: true, method: null };
    const sources = { environment: { ...home.environment, ...environment } };
    const target = await requireConnection(sources, { settings, status });
    return modelConnection(sources, { settings, target });
  };
  const connection = {
    service: 'chatgpt',
    config: [],
    env: {},
    search: 'native',
    label: 'ChatGPT 订阅',
  };
  expect(await connect({})).toEqual({ ...connection, codexPath: '/opt/codex' });
  // With `SYLVENT_CODEX` set, the path from the settings is not used, and the connection has no
  // `codexPath`.
  expect(await connect({ SYLVENT_CODEX: '/usr/bin/codex' })).toEqual(connection);
});
