/*
 * Sums up a failed call to a model service in a small record, words it for the user, and carries
 * it through programs that pass on nothing but text. `apiDiagnostic` builds the record from the
 * response and the error; `bridgeErrorMessage` appends it to the wording as base64url JSON, and
 * `readBridgeDiagnostic` finds it again in whatever surrounds it. The tables below are shared by
 * both directions: they limit what goes into a record and what is accepted from a mark, so a new
 * value has to be entered there to survive the trip.
 */
import { codeOf } from '#base/failure';
import { isHttpAddress } from '#rules/models/api-services';

/** What is said of a failed call to a model service: which step failed, and no secret. */
export interface ApiDiagnostic {
  readonly route: ApiRoute;
  readonly origin: string;
  readonly reason: ApiReason;
  readonly status?: number;
  readonly redirected?: boolean;
  readonly contentType?: string;
  readonly networkCode?: string;
  /** Of the stored beginning of the answer. */
  readonly previewId?: string;
}

/**
 * Both types follow from the keys of the tables below, so a new route needs its method and a new
 * reason its sentence.
 */
export type ApiRoute = keyof typeof methods;
export type ApiReason = 'http' | keyof typeof sentences;

interface ApiCall {
  readonly route: ApiRoute;
  readonly reason: ApiReason;
  readonly response?: Response | undefined;
  readonly error?: unknown;
}

/**
 * Throws when `baseUrl` is not a URL. Only its origin is kept, which leaves out the path, the
 * query and any user name or password in the address.
 */
export function apiDiagnostic(
  baseUrl: string,
  { route, reason, response, error }: ApiCall,
): ApiDiagnostic {
  // Empty when the header is missing, and then the field is left out. A type that is not in the
  // list, such as `image/png`, becomes `other`, so no free text of the service gets into the
  // record.
  const type = response && apiMediaType(response);
  const networkCode = networkCodeOf(error);
  return {
    route,
    origin: new URL(baseUrl).origin,
    reason,
    ...(response && { status: response.status, redirected: response.redirected }),
    ...(type && { contentType: contentTypes.includes(type) ? type : 'other' }),
    ...(networkCode && { networkCode }),
  };
}

/** `text/html` of `Text/HTML; charset=utf-8`; empty when the answer does not say. */
export function apiMediaType({ headers }: Pick<Response, 'headers'>): string {
  const [type = ''] = (headers.get('content-type') ?? '').split(';');
  return type.trim().toLowerCase();
}

/** Two lines: what happened, in a sentence, and the facts. */
export function apiDiagnosticText(diagnostic: ApiDiagnostic, summary?: string): string {
  const { route, origin, reason, status, contentType, redirected, networkCode } = diagnostic;
  // Facts that are missing drop out before joining. Without a status there was no response, so
  // nothing is said of its type either; with a status but no type, a dash stands in.
  const facts = [
    `${methods[route]} ${route}`,
    origin,
    status && `HTTP ${status}`,
    status && `Content-Type: ${contentType ?? '—'}`,
    redirected && '响应经过重定向',
    networkCode,
  ];
  const sentence = reason === 'http' ? httpSentence(status) : sentences[reason];
  return `${summary || sentence}\n${facts.filter(Boolean).join(' · ')}`;
}

/** The text with a mark from which `readBridgeDiagnostic` has the diagnosis again, whoever quotes it. */
export function bridgeErrorMessage(diagnostic: ApiDiagnostic): string {
  const payload = Buffer.from(JSON.stringify(diagnostic)).toString('base64url');
  return `${apiDiagnosticText(diagnostic)} [SYLVENT_API ${payload}]`;
}

/** A model can write such a mark as well: only what a diagnosis may say is taken from it. */
export function readBridgeDiagnostic(message: string): ApiDiagnostic | null {
  // The mark may stand anywhere in the message, and the first one counts. The characters are those
  // of base64url; a payload of more than 1024 does not match.
  const [, payload] = /\[SYLVENT_API ([\w-]{1,1024})\]/.exec(message) ?? [];
  // `Object` turns a missing payload, `null` or a bare number into an object, so that taking it
  // apart cannot throw; the fields are then undefined and the check of the route fails.
  const { route, origin, reason, status, contentType, redirected, networkCode, previewId } = Object(
    payload && parsePayload(payload),
  );
  // `hasOwn` and not `in`: `toString` is found on the prototype of every plain object and would
  // pass for a reason.
  const isReason =
    reason === 'http' || (typeof reason === 'string' && Object.hasOwn(sentences, reason));
  // Without these three there is no diagnosis, whereas a bad optional field is merely left out.
  // Only the form of the origin is checked here; `TurnTrouble` compares it with the origin of its
  // own bridge.
  if (route !== '/chat/completions' || !isReason || !isOrigin(origin)) return null;
  return {
    route,
    origin,
    reason,
    ...(Number.isInteger(status) && status >= 100 && status <= 599 && { status }),
    ...(redirected === true && { redirected }),
    ...(contentTypes.includes(contentType) && { contentType }),
    ...(networkCodes.includes(networkCode) && { networkCode }),
    ...(isPreviewId(previewId) && { previewId }),
  };
}

const methods = { '/models': 'GET', '/responses': 'POST', '/chat/completions': 'POST' } as const;

const sentences = {
  connect: '连不上接口地址，未收到 HTTP 响应。请检查地址和网络。',
  json: '模型接口的响应无法解析为 JSON。',
  shape: '模型接口返回了 JSON，但缺少所选接口的回复字段。',
  rejected: '模型接口在回复中报告了错误。',
  body: '已收到 HTTP 响应，但未能读完响应正文。',
  streamJson: '模型接口的流式事件不是有效的 JSON。',
  streamShape: '模型接口的流式事件缺少回复字段。',
  streamRead: '读取模型回复时连接中断。',
  streamEnd: '模型回复提前结束，未收到完成标记。',
  translate: 'Sylvent 已收到模型数据，但转换回复时出错。',
} as const;

/**
 * A missing status counts as 0 and gets the general sentence at the end, as does 400; 502 gets the
 * one about service errors.
 */
function httpSentence(status = 0): string {
  if (status === 401 || status === 403) return '模型接口拒绝了访问，请核对密钥和服务权限。';
  if (status === 404 || status === 405) return '模型接口路径不可用，请核对接口地址和接口类型。';
  if (status === 429) return '模型接口限制了请求，请检查服务额度或稍后重试。';
  return status >= 500 ? '模型接口或网关返回了服务错误。' : '模型接口返回了 HTTP 错误。';
}

const contentTypes: readonly string[] = [
  'application/json',
  'application/problem+json',
  'application/xhtml+xml',
  'text/event-stream',
  'text/html',
  'text/plain',
  'application/octet-stream',
  'other',
];

const networkCodes: readonly string[] = [
  'ENOTFOUND',
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ECONNRESET',
  'ETIMEDOUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_SOCKET',
  'CERT_HAS_EXPIRED',
  'ERR_TLS_CERT_ALTNAME_INVALID',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
  'TIMEOUT',
];

/** The innermost error knows best what happened. */
function networkCodeOf(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined;
  // Looked at before any code, because an `AbortSignal` that runs out is known by its name.
  if (error.name === 'TimeoutError') return 'TIMEOUT';
  const code = codeOf(error);
  // `fetch` wraps the real failure in `cause`, so the search goes down first. An outer code is
  // used only when nothing deeper gave a listed one; codes that are not listed are dropped.
  return networkCodeOf(error.cause) ?? (code && networkCodes.includes(code) ? code : undefined);
}

function parsePayload(payload: string): unknown {
  try {
    return JSON.parse(Buffer.from(payload, 'base64url').toString());
  } catch {
    return null; // no mark of ours
  }
}

function isPreviewId(value: unknown): boolean {
  // The type is checked first, because `test` turns its argument into text and would accept an
  // array that holds one id.
  return typeof value === 'string' && /^[\da-f-]{36}$/i.test(value);
}

function isOrigin(value: unknown): boolean {
  return isHttpAddress(value) && new URL(value).origin === value;
}
