import { isObject } from '#base/is-object';
import { parseObject } from '#base/parse-object';

/** What a provider says of an error; code or message is there. */
export interface ProviderError {
  readonly code: string | null;
  readonly type: string | null;
  readonly message: string | null;
}

/** The JSON body that ends an error's text, as in `400 Bad Request: {"error": {"code": …}}`. */
export function parseProviderJsonError(message: unknown): ProviderError | null {
  const body =
    typeof message === 'string' ? parseObject(message.slice(message.indexOf('{'))) : null;
  if (!isObject(body?.error)) return null;
  const code = filledText(body.error.code);
  const text = filledText(body.error.message);
  return code || text ? { code, type: filledText(body.error.type), message: text } : null;
}

function filledText(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null;
}
