/*
 * Turns a failed call into a text that says what to do next. Advice is sought only where the
 * service answered with an error status; the choice depends on that status, the route and whether
 * the refusal speaks of the model.
 */
import { apiDiagnosticText } from '#config/api-diagnostics';
import { providerFor } from '#rules/models/model-providers';
import type { ServiceFailure } from './call-service.ts';

/** Says to whoever sets up the service at `baseUrl` what to do about a failure. */
export function explainFailure(failure: ServiceFailure, baseUrl: string): string {
  const { diagnostic } = failure;
  const advice = diagnostic.reason === 'http' ? findAdvice(failure, baseUrl) : undefined;
  return apiDiagnosticText(diagnostic, advice);
}

function findAdvice(
  { diagnostic: { route, status = 0 }, modelMissing }: ServiceFailure,
  baseUrl: string,
): string | undefined {
  if (status === 401 || status === 403) {
    return '接口或网关拒绝了访问。请核对密钥是否适用于这个地址，以及套餐是否有权限。';
  }
  if (status === 429) return '额度用完或请求太频繁，稍后再试，或检查套餐余量。';
  // Has to come before the look at 404 below, which would otherwise blame the address for a model
  // that the service doesn't have. A listing names no model, so it is left out.
  if (route !== '/models' && modelMissing && [400, 404, 422].includes(status)) {
    return '所选模型不在这个服务或套餐里，换一个模型再试。';
  }
  if (status !== 404 && status !== 405) return undefined;
  if (route === '/responses') {
    return '当前地址没有 Responses 接口。请核对地址，或改成 Chat Completions 再试。';
  }
  if (route === '/chat/completions') {
    return '这个地址没有 Chat Completions 接口（/chat/completions），请核对接口地址。';
  }
  // What is left is a listing that isn't there. A provider with models of its own has names to
  // choose from; for others the name must be typed.
  return providerFor(baseUrl)?.models.length
    ? '这个服务不提供模型列表，可以从备用名单里选或直接填写模型名。'
    : '这个地址不提供模型列表，可以直接填写模型名。';
}
