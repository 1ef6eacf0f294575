/** An error that callers tell apart by `code`; `status` is what it becomes over HTTP. */
export class Failure extends Error {
  readonly code: string;
  readonly status?: number;

  constructor(code: string, message: string, { cause, ...details }: FailureDetails = {}) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = 'Failure';
    this.code = code;
    Object.assign(this, details);
  }
}

/** Whatever else names what failed (`path`, `issues`, `holder` …) becomes a field of the error. */
export type FailureDetails = { status?: number; cause?: unknown; [field: string]: unknown };

export function failure(code: string, message: string, details?: FailureDetails): Failure {
  return new Failure(code, message, details);
}

/** The `code` of any thrown value, also of errors of the operating system. */
export function codeOf(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : undefined;
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
