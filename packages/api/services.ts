import type { ApiService } from '#rules/models/api-services';

/** The answer of `POST /api/services/add`. */
export interface AddedService {
  readonly id: string;
  readonly service: ApiService;
}

/** The body of `POST /api/services/key`. */
export interface ServiceKeyChange {
  /** Of the service. */
  readonly id: string;
  readonly keyId?: string;
  /** Null removes it; it may be left out where only `defaultKey` changes. */
  readonly key?: string | null;
  readonly isDefault?: boolean;
  /** The id of the key that becomes the default. */
  readonly defaultKey?: string;
}

/** The answer to a new key: its end, by which the user knows it again. */
export interface KeyHint {
  readonly key: string | null;
}

/** The answer of `GET /api/services/models`. */
export interface ServiceModels {
  readonly models: readonly string[];
  readonly error?: string;
}
