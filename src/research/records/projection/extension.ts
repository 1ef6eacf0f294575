import { isObject } from '#base/is-object';
import type { JsonObject } from '#yarex4/types';

/** What a body holds beyond the format; nobody has checked it. */
export function extensionOf(body: { readonly extensions?: JsonObject }, name: string): JsonObject {
  const extension = body.extensions?.[name];
  return isObject(extension) ? (extension as JsonObject) : {};
}
