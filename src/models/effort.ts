import { isValidEffortId } from '#rules/models/efforts';

interface Model {
  readonly efforts?: readonly string[] | null;
  readonly defaultEffort?: string | null;
}

/**
 * How hard a model thinks in a turn; the empty text leaves it to the model's service. An empty
 * request asks for the model's own default, whatever the settings say.
 */
export function resolveModelEffort(
  model: Model | null | undefined,
  { requested, configured }: { requested?: string | null; configured?: string | null },
): string {
  const own = model?.defaultEffort;
  const wanted = requested === '' ? [own] : [requested, configured, own];
  return wanted.find((effort) => effort && isAccepted(model, effort)) ?? '';
}

function isAccepted(model: Model | null | undefined, effort: string): boolean {
  return isValidEffortId(effort) && (model?.efforts?.includes(effort) ?? true);
}
