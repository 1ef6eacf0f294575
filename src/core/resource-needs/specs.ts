import { failure } from '#base/failure';
import { isObject } from '#base/is-object';
import { type Amount, amountNames, amounts, isAmount, type ResourceNeeds } from './needs.ts';

type SpecName = Exclude<Amount, 'hours'>;
const specNames = amountNames.filter((name) => name !== 'hours');

/** What a machine has; what is unknown is compared with nothing. */
export type Specs = { readonly [Name in SpecName]?: number | null };

/** The part of a compute target that tells what it has. */
export interface SpecifiedTarget {
  readonly name: string;
  readonly type?: string;
  readonly specs?: Specs | null;
  readonly gpuCount?: number;
}

/** A sentence for each amount of which a machine has too little. */
export function shortfalls(needs: Omit<ResourceNeeds, 'basis'>, specs: Specs): string[] {
  return specNames
    .filter((name) => (needs[name] ?? 0) > (specs[name] ?? Number.POSITIVE_INFINITY))
    .map((name) => {
      const { label, unit } = amounts[name];
      return `${label}需要 ${needs[name]} ${unit}，只有 ${specs[name]} ${unit}`;
    });
}

/** Null when nothing is known of the target. */
export function specsOf({ type, specs, gpuCount }: Omit<SpecifiedTarget, 'name'>): Specs | null {
  const known = specNames.filter((name) => Number.isFinite(specs?.[name]));
  const found = {
    ...(type === 'autodl' && Number.isInteger(gpuCount) && { gpus: gpuCount }),
    ...Object.fromEntries(known.map((name) => [name, specs?.[name]])),
  };
  return Object.keys(found).length > 0 ? found : null;
}

/** Refuses what the catalogue may not say of a target. */
export function checkSpecs(name: string, specs: unknown): void {
  if (specs === undefined) return;
  if (!isObject(specs)) throw failure('E_INPUT', `算力目标 ${name} 的 specs 需要是对象。`);
  const isSpec = ([key, value]: [string, unknown]) =>
    specNames.some((known) => known === key) && isAmount(value);
  const wrong = Object.entries(specs).find((entry) => !isSpec(entry));
  if (!wrong) return;
  const rule = `只认 ${specNames.join('、')} 的非负数`;
  throw failure('E_INPUT', `算力目标 ${name} 的 specs.${wrong[0]} 不合法：${rule}。`);
}
