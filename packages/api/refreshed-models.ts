import type { ConnectionView } from './connection.ts';
import type { ModelMenu } from './models.ts';

/** The answer of `POST /api/models/refresh`. */
export interface RefreshedModels {
  readonly models: ModelMenu;
  readonly connection: ConnectionView;
  /** How many services told their models. */
  readonly refreshedSources: number;
  /** How many models of API services were not known before. */
  readonly addedApiModels: number;
  readonly warnings: readonly 'chatgpt_auth_expired'[];
  /** In milliseconds. */
  readonly lastAutoDetectAt: number | null;
}
