import type { ConnectionView } from './connection.ts';

/** A source of models in the menu, such as one of the user's API services. */
export interface ModelGroup {
  readonly id: string;
  readonly name: string;
  /** Whether its models can be used as things are now. */
  readonly ready: boolean;
  readonly brand?: string;
  readonly authMethod?: string | null;
  readonly models: readonly MenuModel[];
}

export interface MenuModel {
  /** `<service id>/<model>`, as settings and runs name it. */
  readonly ref: string;
  readonly slug?: string;
  readonly name: string;
  readonly description?: string;
  /** Null when the model does not say which it knows. */
  readonly efforts?: readonly string[] | null;
  readonly defaultEffort?: string | null;
  readonly isDefault?: boolean;
  /** Of models of the platform: their mode, price and limits. */
  readonly [detail: string]: unknown;
}

/** The answer of `GET /api/models`. */
export interface ModelMenu {
  readonly default: string | null;
  /** What the environment prescribes. */
  readonly env: string | null;
  readonly groups: readonly ModelGroup[];
  readonly platform?: { readonly credits: unknown };
}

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
