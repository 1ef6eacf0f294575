/** A model that the signed-in account may use. */
export interface CatalogModel {
  readonly slug: string;
  readonly name: string;
  readonly description: string;
  /** Null where nobody says which there are. */
  readonly efforts: readonly string[] | null;
  readonly defaultEffort: string | null;
  readonly isDefault: boolean;
}

interface ToldModel extends Pick<CatalogModel, 'slug' | 'isDefault'> {
  readonly name?: unknown;
  readonly description?: unknown;
  readonly levels?: unknown;
  readonly defaultEffort?: unknown;
}

/** A model as Codex tells of it, in its cache or in an answer. */
export function toCatalogModel({ slug, isDefault, levels, ...told }: ToldModel): CatalogModel {
  return {
    slug,
    name: toText(told.name) || slug,
    description: toText(told.description),
    efforts: Array.isArray(levels) ? levels.map(toEffort).filter(Boolean) : null,
    defaultEffort: toText(told.defaultEffort) || null,
    isDefault,
  };
}

function toEffort(level: unknown): string {
  const { effort, reasoningEffort } = Object(level);
  return toText(effort) || toText(reasoningEffort);
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
