import type { ApiWire } from '#rules/models/api-services';

/** The body of `POST /api/connection/test`. What it leaves out is taken from the saved service. */
export interface ApiTestRequest {
  /** Of the saved service. */
  readonly id?: string;
  readonly baseUrl?: string;
  readonly key?: string;
  readonly keyId?: string | null;
  readonly wire?: ApiWire;
  readonly model?: string;
  /** Finds out which wire the service speaks. */
  readonly autoDetect?: boolean;
}

export interface ApiTestResult {
  readonly baseUrl: string;
  readonly wire: ApiWire;
  /** Whether the service lists its models. */
  readonly models: { readonly ok: true; readonly count: number } | FailedStep;
  /** Whether it answers a message, on either wire. */
  readonly responses:
    | { readonly ok: true; readonly model: string }
    | (FailedStep & { readonly model: string })
    | { readonly ok: false; readonly skipped: true; readonly error: string };
  readonly detectedWire?: ApiWire;
  /** What was tried to find it out, in words. */
  readonly attempts?: readonly string[];
}

export interface FailedStep {
  readonly ok: false;
  readonly error: string;
  /** The beginning of what the service answered, without secrets. */
  readonly responsePreview: { readonly text: string; readonly truncated: boolean } | null;
}
