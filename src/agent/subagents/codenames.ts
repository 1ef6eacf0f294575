import { supportedLanguage } from '#rules/languages/languages';

/** The scientists after whom subagents are called, in English and in Chinese. */
export const SCHOLAR_CODENAME_PAIRS: readonly (readonly [latin: string, chinese: string])[] = [
  ['Curie', '居里'],
  ['Newton', '牛顿'],
  ['Noether', '诺特'],
  ['Darwin', '达尔文'],
  ['Gauss', '高斯'],
  ['Meitner', '迈特纳'],
  ['Kepler', '开普勒'],
  ['Faraday', '法拉第'],
  ['Lovelace', '洛夫莱斯'],
  ['Maxwell', '麦克斯韦'],
  ['Pasteur', '巴斯德'],
  ['Turing', '图灵'],
  ['Leavitt', '勒维特'],
  ['Mendel', '孟德尔'],
  ['Planck', '普朗克'],
  ['Riemann', '黎曼'],
  ['Germain', '热尔曼'],
  ['Hubble', '哈勃'],
  ['Fermi', '费米'],
  ['Laplace', '拉普拉斯'],
  ['Franklin', '富兰克林'],
  ['Linnaeus', '林奈'],
  ['Volta', '伏打'],
  ['Huygens', '惠更斯'],
];

export const SCHOLAR_CODENAMES: readonly string[] = SCHOLAR_CODENAME_PAIRS.map(([latin]) => latin);
export const SCHOLAR_CODENAMES_ZH: readonly string[] = SCHOLAR_CODENAME_PAIRS.map(([, zh]) => zh);

const counterparts = new Map(
  SCHOLAR_CODENAME_PAIRS.flatMap(([latin, chinese]) => [
    [latin.toLowerCase(), chinese],
    [chinese, latin],
  ]),
);

export interface CodenameOptions {
  /** Of the person who will read the name. */
  readonly language?: string;
}

/** A name that nobody in `used` bears, in either language. */
export function pickScholarCodename(
  used: Iterable<string>,
  { random = Math.random, language }: CodenameOptions & { random?: () => number } = {},
): string {
  const names = scholarCodenamesForLanguage(language);
  const taken = new Set(
    [...used].flatMap(scholarCodenameAliases).map((name) => name.toLowerCase()),
  );
  const free = names.filter((name) => !taken.has(name.toLowerCase()));
  const picked = free[Math.floor(random() * free.length)];
  if (picked) return picked;
  for (let number = 2; ; number += 1) {
    const next = names.find((name) => !taken.has(`${name.toLowerCase()}${number}`));
    if (next) return `${next}${number}`;
  }
}

/** The same name whenever it is asked for with the same seed and the same names in use. */
export function deterministicScholarCodename(
  seed: string,
  used: Iterable<string>,
  options?: CodenameOptions,
): string {
  const draw = hashText(seed) / 2 ** 32;
  return pickScholarCodename(used, { ...options, random: () => draw });
}

export function scholarCodenamesForLanguage(language = 'en'): readonly string[] {
  return supportedLanguage(language) === 'zh' ? SCHOLAR_CODENAMES_ZH : SCHOLAR_CODENAMES;
}

/** A name, and what it is in the other language: `Curie2` is `居里2`. */
export function scholarCodenameAliases(name: string): string[] {
  const whole = name.trim();
  if (!whole) return [];
  const base = whole.replace(/\d+$/, '');
  const counterpart = counterparts.get(base.toLowerCase());
  return counterpart ? [whole, `${counterpart}${whole.slice(base.length)}`] : [whole];
}

/** 32-bit FNV-1a over the UTF-16 units. */
function hashText(text: string): number {
  let hash = 2_166_136_261;
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619);
  }
  return hash >>> 0;
}
