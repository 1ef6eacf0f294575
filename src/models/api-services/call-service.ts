/*
 * Sends one request to a model service and returns its parsed answer, or throws an error that
 * tells what went wrong. An answer counts only if its status is ok, it reports no error, and it
 * has the list that belongs to its route. Whatever fails on the way, from connecting to checking
 * the body, ends up in the same catch and leaves as a ServiceFailure, which callers rely on when
 * they read its diagnostic. There are no retries.
 */
import { parseObject } from '#base/parse-object';
import {
  type ApiDiagnostic,
  type ApiReason,
  type ApiRoute,
  apiDiagnostic,
  apiDiagnosticText,
} from '#config/api-diagnostics';
import { type ResponseIssue, readApiJson, responseIssue } from '#config/api-response';
import { modelResponsePreview, type ResponsePreview } from '#config/response-preview';

export interface ServiceAccess {
  readonly baseUrl: string;
  readonly key: string;
}

interface ServiceCall {
  /** Posted as JSON. */
  readonly body?: object;
  readonly timeout?: number;
}

// biome-ignore lint/suspicious/noExplicitAny: beyond its list, an answer can hold anything
export type ServiceAnswer = any;

/** Asks a model service once. The answer has the list that belongs to the route. */
export async function callService(
  { baseUrl, key }: ServiceAccess,
  route: ApiRoute,
  { body, timeout = 20_000 }: ServiceCall = {},
): Promise<ServiceAnswer> {
  // Declared outside the try so that the catch can tell a service that wasn't reached from one
  // that answered badly.
  let response: Response | undefined;
  try {
    response = await fetch(baseUrl.replace(/\/+$/, '') + route, {
      method: body ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${key}`, 'content-type': 'application/json' },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(timeout),
    });
    const { body: answer, text } = await readApiJson(response);
    // A status that isn't ok settles it, whatever the body holds. The throw below lands in this
    // function's own catch.
    const fault = response.ok ? findFault(answer, route) : 'http';
    if (fault) throw responseIssue(fault, text);
    return answer;
  } catch (error) {
    throw serviceFailure({ baseUrl, key }, { route, response, issue: error as ResponseIssue });
  }
}

/** Why a service gave no answer; the message is fit to be shown. */
export interface ServiceFailure extends Error {
  readonly diagnostic: ApiDiagnostic;
  readonly status?: number;
  /** Whether the refusal speaks of the model. */
  readonly modelMissing: boolean;
  readonly responsePreview: ResponsePreview | null;
}

function serviceFailure(
  { baseUrl, key }: ServiceAccess,
  { route, response, issue }: { route: ApiRoute; response?: Response; issue: ResponseIssue },
): ServiceFailure {
  // An error status stays "http" even if reading its body failed in another way; without a
  // response the reason is "connect".
  const answered = response?.ok ? issue.reason : 'http';
  const reason = response ? answered : 'connect';
  const diagnostic = apiDiagnostic(baseUrl, { route, reason, response, error: issue });
  return Object.assign(new Error(apiDiagnosticText(diagnostic)), {
    diagnostic,
    status: response?.status,
    modelMissing: speaksOfModel(issue.raw),
    responsePreview: modelResponsePreview(issue.raw, key),
  });
}

const lists = { '/models': 'data', '/responses': 'output', '/chat/completions': 'choices' };

function findFault(answer: unknown, route: ApiRoute): ApiReason | null {
  // Object() lets a null answer pass through the destructuring; it then has no list and is
  // reported as "shape".
  const { error, status, [lists[route]]: list } = Object(answer);
  // Some refusals come with status 200, so this goes before the look at the list: { error: { code:
  // 5 }, output: [] } is "rejected".
  if (error || status === 'failed') return 'rejected';
  return Array.isArray(list) ? null : 'shape';
}

function speaksOfModel(raw = ''): boolean {
  const { error, message } = parseObject(raw) ?? {};
  // A missing text is tested as the word "undefined", which doesn't match. A code such as
  // "model_not_found" does.
  return [Object(error).code, Object(error).message, message].some((text) => /model/i.test(text));
}
