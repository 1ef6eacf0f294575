/*
 * Answers one question of a plugin with one model call. `completePluginPrompt` resolves the model,
 * has `openAccess` find an address and a key, lets `readQuestion` turn loose input into strings
 * and a limit, and hands everything to `askModel`. A platform model comes with a connection that
 * must be closed afterwards; an API service has only its stored key.
 */
import { randomInt } from 'node:crypto';
import { codeOf, failure, messageOf } from '#base/failure';
import type { Settings } from '#config/setting-keys';
import type { ApiWire } from '#rules/models/api-services';
import { type ModelService, platformService } from '#rules/models/model-refs';
import { askModel } from './api-services/ask-model.ts';
import type { ServiceAccess } from './api-services/call-service.ts';
import { serviceKeyOf } from './api-services/service-keys.ts';
import { noConnection, platformOf } from './require-connection.ts';
import { resolveModel } from './resolve-model.ts';
import type { ModelSources, PlatformModels } from './sources.ts';

/** As a plugin states it, which may be any nonsense. */
export interface PluginPrompt {
  readonly prompt?: unknown;
  /** In place of `prompt`. */
  readonly messages?: readonly { readonly role?: unknown; readonly content?: unknown }[];
  readonly system?: unknown;
  /** A reference; else the model of the settings counts. */
  readonly model?: string;
  readonly maxTokens?: unknown;
}

/** Answers a plugin, which never gets to see a key. */
export async function completePluginPrompt(
  sources: ModelSources,
  { settings, ...prompt }: PluginPrompt & { readonly settings: Settings },
): Promise<{ text: string; model: string }> {
  const { service, model, ref } = await resolveModel(sources, { settings, ref: prompt.model });
  // `model` goes to the service and `ref` into the answer, so both must be there; a choice left to
  // ChatGPT has neither.
  if (!model || !ref) throw noConnection('未配置可用于插件推理的模型。');
  // Stays outside the `try`: if it fails, there is nothing to close and its `NO_CONNECTION`
  // reaches the caller unchanged.
  const { access, close, ...answering } = await openAccess(sources, { service, model });
  try {
    const text = await askModel(access, { ...answering, ...readQuestion(prompt) });
    return { text, model: ref };
  } catch (error) {
    // `Object` lets `status` be read even if null or undefined was thrown.
    const { status } = Object(error);
    // A service may repeat the key in its error text, so each occurrence is masked before the
    // plugin sees it.
    const message = messageOf(error).replaceAll(access.key, '***');
    throw failure(codeOf(error) ?? 'LLM_PROXY_ERROR', message, { status });
  } finally {
    await close?.();
  }
}

function readQuestion({ prompt, messages, system, maxTokens }: PluginPrompt) {
  // An empty list or a value that is no array falls back to `prompt`, as one message without a
  // role.
  const said = Array.isArray(messages) && messages.length > 0 ? messages : [{ content: prompt }];
  // 9.6 gives 10; 0.4 rounds to 0, and a missing or wordy value gives NaN, so both end at 1024
  // below.
  const limit = Math.round(Number(maxTokens));
  // `Object` keeps a null message from breaking the destructuring. An empty role counts as `user`,
  // but a content of 0 stays `'0'`, since `??` replaces only null and undefined.
  return {
    system: system ? String(system) : undefined,
    input: said.map(Object).map(({ role, content }) => ({
      role: String(role || 'user'),
      content: String(content ?? ''),
    })),
    maxTokens: limit > 0 ? limit : 1024,
  };
}

interface ModelAccess {
  readonly access: ServiceAccess;
  readonly wire: ApiWire;
  readonly model: string;
  readonly close?: () => Promise<void>;
}

async function openAccess(
  sources: ModelSources,
  { service, model }: { service: ModelService; model: string },
): Promise<ModelAccess> {
  if (service.id === platformService.id) return openPlatform(platformOf(sources), model);
  if (!service.baseUrl) {
    throw noConnection(
      '当前默认模型未配置 API 服务地址（请在“模型服务”中选择平台模型或填写 API 服务商）。',
    );
  }
  const key = await serviceKeyOf(sources.environment, { id: service.id });
  if (!key) throw noConnection(`${service.name} 还没有填写 API 密钥。`);
  return { access: { baseUrl: service.baseUrl, key }, wire: service.wire, model };
}

async function openPlatform(platform: PlatformModels, requested: string): Promise<ModelAccess> {
  // Read once and passed to both calls, so that the check and the connection concern the same
  // account.
  const scope = await platform.scope();
  const { model } = await platform.require(requested, scope);
  // Below 36 ** 8 a number has at most eight digits in base 36; 35 becomes `z` and is padded to
  // `0000000z`.
  const random = randomInt(36 ** 8)
    .toString(36)
    .padStart(8, '0');
  const taskId = `plugin-${Date.now()}-${random}`;
  const connection = await platform.connect(model, { scope, taskId });
  return {
    access: { baseUrl: connection.baseUrl, key: connection.env.SYLVENT_API_KEY },
    wire: 'responses',
    model: model ?? requested,
    async close() {
      try {
        await connection.close?.();
      } catch {
        // The answer is there and paid for; what is not settled yet stands in the account.
      }
    },
  };
}
