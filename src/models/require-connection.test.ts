/*
 * Checks that `requireConnection` rejects with `NO_CONNECTION` and a fitting message. The sources
 * hold an environment alone, so neither a platform nor other agents are at hand.
 */
import { expect, onTestFinished, test } from 'vitest';
import { defaultSettings, type Settings } from '#config/setting-keys';
import { createAgentHome } from '#stand-ins/agent-home';
import { requireConnection } from './require-connection.ts';

const mine = { id: 'mine', name: 'Mine', baseUrl: 'http://127.0.0.1/v1', search: false } as const;
const services: Partial<Settings> = {
  'connection.services': [{ ...mine, wire: 'chat', models: [] }],
};

// With `null` nothing is chosen, and `mine` has neither key nor models, so the search ends at
// ChatGPT and its missing sign-in.
test.each([
  ['ChatGPT before the sign-in', null, '还没连上模型'],
  ['a service without a key', 'mine/x', 'Mine 还没有填密钥，请在设置的“模型服务”里填写。'],
  ['a service that was removed', 'gone/x', '已经删除'],
  ['the platform without an account', 'sylvent.platform/x', '平台模型尚未接通，请先登录平台账号。'],
  ['an agent that nobody can run', 'cli.kimi/default', '这里还不能使用其他 Agent 框架'],
])('%s is refused before a turn begins', async (_, ref, message) => {
  const { environment, remove } = await createAgentHome();
  // Registered before the assertion, so the home is removed even if that fails.
  onTestFinished(remove);
  const settings = { ...defaultSettings(), ...services };
  await expect(requireConnection({ environment }, { settings, ref })).rejects.toMatchObject({
    code: 'NO_CONNECTION',
    message: expect.stringContaining(message),
  });
});
