import { modelRef, platformService } from './model-refs.ts';

/** What is read of the platform's catalogue; its own modes count before the presets. */
export interface ModeSource<Model extends OfferedModel> {
  readonly enabled: boolean;
  readonly models: readonly Model[];
  readonly modes?: readonly StatedMode[];
}

interface OfferedModel {
  readonly id: string;
  readonly efforts?: readonly string[];
}

/** As the platform says it. */
export interface StatedMode {
  readonly id: string;
  readonly model: string;
  readonly effort: string;
  readonly summary?: string;
}

/** What users choose in place of a model of the platform. */
export interface PlatformMode<Model> {
  readonly id: PlatformModeId;
  readonly ref: string;
  readonly effort: string;
  /** The model that answers. */
  readonly target: Model;
  readonly summary?: string;
}

export type PlatformModeId = (typeof presets)[number]['id'];

const presets = [
  { id: 'fast', model: 'deepseek-flash', effort: 'low' },
  { id: 'standard', model: 'deepseek-flash', effort: 'high' },
  { id: 'deep', model: 'deepseek-v4-pro', effort: 'high' },
] as const;

export const standardPlatformMode = modeRef('standard');

/** The modes whose model is offered and can think as hard as the mode wants. */
export function platformModes<Model extends OfferedModel>({
  enabled,
  models,
  modes,
}: ModeSource<Model>): PlatformMode<Model>[] {
  if (!enabled) return [];
  const stated: readonly StatedMode[] = modes?.length ? modes : presets;
  return stated.flatMap(({ model, effort, summary, ...mode }) => {
    const id = platformModeId(modeRef(mode.id));
    const target = models.find((offered) => offered.id === model);
    if (!id || !target?.efforts?.includes(effort)) return [];
    return [{ id, ref: modeRef(id), effort, target, ...(summary && { summary }) }];
  });
}

/** Null for whatever names no mode. */
export function platformModeId(ref: unknown): PlatformModeId | null {
  return presets.find(({ id }) => ref === modeRef(id))?.id ?? null;
}

function modeRef(id: string): string {
  return modelRef(platformService.id, `mode/${id}`);
}
