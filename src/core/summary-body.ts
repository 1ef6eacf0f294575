/*
 * Builds a summary body from input of unknown shape by picking out the known fields, trimmed, and
 * leaving the rest behind. The text is required and chips must be right, but an optional text that
 * is blank or no string is dropped silently.
 */
import { isObject } from '#base/is-object';
import { isText } from './record-values.ts';

export const summaryChipKinds = [
  'institution',
  'venue',
  'arxiv',
  'github',
  'experiment',
  'evidence',
  'judgment',
  'date',
] as const;

export interface SummaryChip {
  readonly kind: (typeof summaryChipKinds)[number];
  readonly label: string;
  readonly url?: string;
}

export interface SummaryBody {
  readonly content: string;
  readonly title?: string;
  readonly subtitle?: string;
  readonly chips?: readonly SummaryChip[];
}

/** The body of a research summary, made of what a page or an agent sent. */
export function summaryBody(input: unknown): SummaryBody {
  // What is no object becomes an empty one and fails for its missing text.
  const { content, title, subtitle, chips } = isObject(input) ? input : {};
  if (!isText(content)) throw new Error('请写下研究概述正文。');
  return {
    content: content.trim(),
    ...(isText(title) && { title: title.trim() }),
    ...(isText(subtitle) && { subtitle: subtitle.trim() }),
    ...(chips !== undefined && readChips(chips)),
  };
}

function readChips(chips: unknown): Pick<SummaryBody, 'chips'> {
  if (!Array.isArray(chips) || chips.length > 8) {
    throw new Error('顶部标签需要是不超过 8 项的数组。');
  }
  // Without chips the key itself is left out, so an empty list gives the same body as none.
  return chips.length > 0 ? { chips: chips.map(readChip) } : {};
}

function readChip(chip: unknown): SummaryChip {
  const { kind, label, url } = isObject(chip) ? chip : {};
  // The found name has the narrow type that the unknown kind lacks.
  const known = summaryChipKinds.find((name) => name === kind);
  if (!known || !isText(label)) throw new Error('顶部标签需要指明有效的类型与文字。');
  if (!isText(url)) return { kind: known, label: label.trim() };
  // At least one character must follow the slashes and no space may occur within; HTTPS in
  // capitals passes.
  if (!/^https:\/\/\S+$/i.test(url.trim())) {
    throw new Error('顶部标签的外链只接受 https:// 地址。');
  }
  return { kind: known, label: label.trim(), url: url.trim() };
}
