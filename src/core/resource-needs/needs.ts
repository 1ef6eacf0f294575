/*
 * Turns an estimate of unknown shape into checked needs, and needs into a line of text. Both go
 * through the same list of names, taken from one table of labels and units, so an amount added
 * there is read and described without further code. Each refusal carries the code E_INPUT.
 */
import { failure } from '#base/failure';
import { isObject } from '#base/is-object';

/**
 * The order of the keys is the order in which amounts are described, and decides which of several
 * wrong ones is named.
 */
export const amounts = {
  memoryGb: { label: '内存', unit: 'GB' },
  cpus: { label: 'CPU', unit: '核' },
  gpus: { label: 'CUDA GPU', unit: '张' },
  gpuMemoryGb: { label: '每张显存', unit: 'GB' },
  diskGb: { label: '磁盘', unit: 'GB' },
  hours: { label: '时长', unit: '小时' },
};

export type Amount = keyof typeof amounts;
export const amountNames = Object.keys(amounts) as Amount[];

/** What a run will presumably take, and what that rests on. */
export type ResourceNeeds = { readonly [Name in Amount]?: number } & { readonly basis: string };

/**
 * Callers that require needs get a type without null; only those that may pass false have to
 * handle it.
 */
export function readNeeds(input: unknown, options?: { required?: true }): ResourceNeeds;
export function readNeeds(input: unknown, options: { required: boolean }): ResourceNeeds | null;
export function readNeeds(input: unknown, { required = true } = {}): ResourceNeeds | null {
  if (isMissing(input)) {
    if (required) throw refusal('需要资源预估。');
    return null;
  }
  if (!isObject(input)) throw refusal('资源预估需要是对象。');
  // Zero is given, null is not: `{ gpus: 0, cpus: null }` leaves just gpus.
  const given = amountNames.filter((name) => !isMissing(input[name]));
  const wrong = given.find((name) => !isAmount(input[name]));
  if (wrong) throw refusal(`资源预估的 ${wrong} 需要是非负数。`);
  if (given.length === 0) throw refusal('资源预估至少要写内存、CPU、GPU、磁盘或时长中的一项。');
  const basis = typeof input.basis === 'string' ? input.basis.trim() : '';
  if (!basis || basis.length > 500) {
    throw refusal('资源预估需要写依据 basis（如数据规模、工具的已知特性），不超过 500 字。');
  }
  // Only the known names are copied, so other keys of the input end here.
  return { ...Object.fromEntries(given.map((name) => [name, input[name]])), basis };
}

export function describeNeeds(needs: ResourceNeeds): string {
  return amountNames
    .filter((name) => needs[name] !== undefined)
    .map((name) => `${amounts[name].label} ${needs[name]} ${amounts[name].unit}`)
    .join('、');
}

/**
 * Also refuses NaN, infinity and numbers written as text, such as '4'.
 */
export function isAmount(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0;
}

function isMissing(value: unknown): boolean {
  return value === undefined || value === null;
}

function refusal(message: string): Error {
  return failure('E_INPUT', message);
}
