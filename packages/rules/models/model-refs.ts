import { failure } from '#base/failure';
import { type ApiService, isDriverId } from './api-services.ts';
import { isModelName } from './model-names.ts';

/** A service that is there without being added. */
export interface FixedService {
  readonly id: string;
  readonly name: string;
  readonly wire?: 'responses' | 'cli';
  readonly search?: boolean;
  readonly baseUrl?: undefined;
}

export type ModelService = ApiService | FixedService;

/** What a model reference points to. */
export interface ModelTarget {
  readonly service: ModelService;
  /** Null leaves the choice to the agent program. */
  readonly model: string | null;
  readonly ref: string | null;
  /** Of an outside agent that is to use the model of its own settings. */
  readonly defaultModel?: boolean;
}

// The dots keep these ids apart from those that users choose.
export const chatgptService: FixedService = { id: 'chatgpt', name: 'ChatGPT 订阅' };
export const platformService: FixedService = {
  id: 'sylvent.platform',
  name: '平台模型',
  wire: 'responses',
  search: false,
};
export const cliServicePrefix = 'cli.';

export function modelRef(serviceId: string, model: string): string {
  return `${serviceId}/${model}`;
}

/** What a reference stands for; a bare model name means one of the ChatGPT subscription. */
export function parseModel(
  ref: string | null | undefined,
  services: readonly ApiService[],
): ModelTarget {
  if (!ref) return { service: chatgptService, model: null, ref: null };
  const slash = ref.indexOf('/');
  if (slash < 0) return parseModel(modelRef(chatgptService.id, ref), services);
  const serviceId = ref.slice(0, slash);
  const model = ref.slice(slash + 1);
  if (serviceId === chatgptService.id) {
    return { service: chatgptService, model: model || null, ref };
  }
  if (serviceId === platformService.id) {
    if (!isModelName(model)) throw noConnection('平台模型名称无效。');
    return { service: platformService, model, ref };
  }
  if (isCliServiceId(serviceId)) return parseCliModel(serviceId, model);
  const service = services.find(({ id }) => id === serviceId);
  if (!service) {
    throw noConnection(`模型 ${ref} 的服务商已经删除，请在设置的“模型服务”里重新选模型。`);
  }
  if (!model) throw noConnection(`没有写模型名：${ref}`);
  return { service, model, ref };
}

/** Whether a reference names a model of the platform. */
export function platformModel(ref: unknown): boolean {
  return typeof ref === 'string' && ref.startsWith(modelRef(platformService.id, ''));
}

/** Whether a service is an outside coding agent. */
export function isCliServiceId(id: unknown): id is string {
  return typeof id === 'string' && id.startsWith(cliServicePrefix);
}

export function cliDriverId(serviceId: unknown): string | null {
  return isCliServiceId(serviceId) ? serviceId.slice(cliServicePrefix.length) : null;
}

function parseCliModel(serviceId: string, model: string): ModelTarget {
  if (!isDriverId(serviceId.slice(cliServicePrefix.length)) || !isModelName(model)) {
    throw noConnection('Agent 框架模型名称无效。');
  }
  const service: FixedService = { id: serviceId, name: serviceId, wire: 'cli', search: false };
  const ref = modelRef(serviceId, model);
  return model === 'default'
    ? { service, model: null, ref, defaultModel: true }
    : { service, model, ref };
}

function noConnection(message: string) {
  return failure('NO_CONNECTION', message);
}
