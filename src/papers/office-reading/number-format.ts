import { createDateFormat, isDateFormat } from './date-format.ts';

export type NumberFormat = (value: number) => string;

/** Writes numbers as a sheet shows them under this format code, but never rounds them. */
export function createNumberFormat(code: string, { isDate1904 = false } = {}): NumberFormat {
  const [positive = ''] = code.split(';');
  if (isDateFormat(positive)) return createDateFormat(positive, { isDate1904 });
  const isPercent = positive.includes('%');
  return (value) => {
    // The sixteenth digit is noise: 0.1 + 0.2 is shown as 0.3.
    const digits = Number((isPercent ? value * 100 : value).toPrecision(15));
    return isPercent ? `${digits}%` : String(digits);
  };
}
