/*
 * Checks before a run that its model can be used, and holds the guards that `modelConnection` and
 * the plugin prompts share. `requireConnection` resolves the choice and then checks by kind of
 * service: other agents and the platform check for themselves and return their own target, ChatGPT
 * needs a sign-in, and the rest need a key. The guards return a usable value or throw
 * `NO_CONNECTION`, so their callers need no test for absence.
 */
import { withConfiguredCodex } from '#agent/codex/program';
import { type Failure, failure } from '#base/failure';
import type { Environment } from '#config/user-paths';
import {
  chatgptService,
  cliDriverId,
  type ModelService,
  type ModelTarget,
  platformService,
} from '#rules/models/model-refs';
import { serviceKeyOf } from './api-services/service-keys.ts';
import { chatgptStatus } from './chatgpt-status.ts';
import { type ModelChoice, resolveModel } from './resolve-model.ts';
import type { CliAgents, ModelSources, PlatformModels, PlatformScope } from './sources.ts';

/** The model to be used, once everything on this computer is there that it needs. */
export async function requireConnection(
  sources: ModelSources,
  { scope, ...choice }: ModelChoice & { readonly scope?: PlatformScope },
): Promise<ModelTarget> {
  const { environment } = sources;
  const { settings } = choice;
  const target = await resolveModel(sources, choice);
  const { service, model } = target;
  const driver = cliDriverId(service.id);
  // Agents may be chosen without a model; they are then asked for `default`.
  if (driver) return cliAgentsOf(sources).require(settings, { driver, model: model ?? 'default' });
  if (service.id === platformService.id) return platformOf(sources).require(model, scope);
  // ChatGPT is singled out first because it goes by a sign-in; `requireKey` would look for a
  // stored key instead.
  if (service.id === chatgptService.id) await assertSignedIn(environment, choice);
  else await requireKey(environment, service);
  return target;
}

async function assertSignedIn(
  environment: Environment,
  { settings, status }: ModelChoice,
): Promise<void> {
  // A status from the caller is taken as it is and spares the query.
  const { loggedIn } = status ?? (await chatgptStatus(withConfiguredCodex(environment, settings)));
  if (!loggedIn) {
    throw noConnection(
      '还没连上模型：先在设置的“模型服务”里登录 ChatGPT，或添加服务商并填写密钥。',
    );
  }
}

export function platformOf({ platform }: ModelSources): PlatformModels {
  if (!platform) throw noConnection('平台模型尚未接通，请先登录平台账号。');
  return platform;
}

export function cliAgentsOf({ cliAgents }: ModelSources): CliAgents {
  if (!cliAgents) throw noConnection('这里还不能使用其他 Agent 框架，请重新选择模型。');
  return cliAgents;
}

export async function requireKey(
  environment: Environment,
  { id, name }: ModelService,
): Promise<string> {
  const key = await serviceKeyOf(environment, { id });
  // An empty key counts as none.
  if (!key) throw noConnection(`${name} 还没有填密钥，请在设置的“模型服务”里填写。`);
  return key;
}

export function noConnection(message: string): Failure {
  return failure('NO_CONNECTION', message);
}
