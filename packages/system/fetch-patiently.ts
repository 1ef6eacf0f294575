/** `fetch` that waits as long as it takes: the usual one gives up after five silent minutes. */
export const fetchPatiently: typeof fetch = (input, init) =>
  fetch(input, { ...init, dispatcher } as RequestInit);

/** The way that every `fetch` of this process takes, through a proxy or not, without its limits. */
const dispatcher = {
  dispatch: (options: object, handler: unknown): boolean =>
    Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1')).dispatch(
      { ...options, headersTimeout: 0, bodyTimeout: 0 },
      handler,
    ),
};
