/** The answer of `GET /api/settings`, and without `app` that of a change. */
export interface SettingsView<Settings = Readonly<Record<string, unknown>>> {
  readonly files: { readonly user: string; readonly project: string | null };
  readonly user: Partial<Settings>;
  readonly project: Partial<Settings>;
  /** What counts: the project's value, else the user's, else the default. */
  readonly effective: Settings;
  readonly defaults: Settings;
  /** What the environment prescribes. */
  readonly env: { readonly model: string | null };
  /** How far the account's website may use this computer; null when it cannot. */
  readonly remoteControl: unknown;
  /** From where the page for usage statistics comes, while they are allowed. */
  readonly analyticsOrigin: string | null;
  readonly app?: { readonly version: string; readonly platform: string };
}
