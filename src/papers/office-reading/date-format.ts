/** Whether a format code shows numbers as dates or times. */
export function isDateFormat(code: string): boolean {
  return split(code).some(isUnit);
}

/** Writes the days since the first day of a workbook as its sheets show them. */
export function createDateFormat(
  code: string,
  { isDate1904 }: { isDate1904: boolean },
): (days: number) => string {
  // Code and literals are split once, and the returned function is then used for many values.
  const parts = split(code);
  const isHalfDay = parts.some((part) => halfDay.test(part));
  // The letter `m` means minutes after an hour or before a second, and otherwise months. Only the
  // nearest unit counts, with literals skipped: `mm` is a month in `yyyy-mm-dd` and minutes in
  // `hh:mm` and `mm:ss`.
  const isMinute = (_: string, index: number) =>
    /^\[?h/i.test(parts.slice(0, index).findLast(isUnit) ?? '') ||
    /^s/i.test(parts.slice(index + 1).find(isUnit) ?? '');
  const minutes = parts.map(isMinute);
  return (days) => {
    // Sheets count a 29 February 1900 that never was.
    const start = isDate1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, days < 60 ? 31 : 30);
    // Day 45356 counted from 30 December 1899 is 5 March 2024. Rounding to milliseconds keeps a
    // fraction just below 14:30:00 from showing as 14:29:59.
    const date = new Date(start + Math.round(days * 86_400_000));
    if (Number.isNaN(date.getTime())) return String(days);
    const show = (part: string, index: number) => {
      if (halfDay.test(part)) return part.split('/')[date.getUTCHours() < 12 ? 0 : 1];
      // This must come before the test for units, as `[h]` is one too and would lose its count
      // beyond a day.
      if (part.startsWith('[')) return showElapsed(part, days);
      if (isUnit(part)) return showUnit(part, { date, isHalfDay, isMinute: minutes[index] });
      return part.replace(/^(?:"(.*)"|\\(.)|[_*].)$/, '$1$2');
    };
    return parts.map(show).join('');
  };
}

/**
 * The order of the alternatives matters: brackets, quotes and escapes come first, so that the `d`
 * in `[Red]` is no day, and `am/pm` comes before `m+`, so that it holds no month.
 */
function split(code: string): string[] {
  return (
    code.match(/\[[^\]]*\]|"[^"]*"|[\\_*].|am\/pm|a\/p|上午\/下午|a{3,4}|y+|m+|d+|h+|s+|./giu) ?? []
  );
}

/** `yyyy`, `mm` … and `[h]`, which counts on beyond a day. */
function isUnit(part: string): boolean {
  return /^(?:\[(?:h+|m+|s+)\]|y+|m+|d+|h+|s+|a{3,4})$/i.test(part);
}

const halfDay = /^(?:am\/pm|a\/p|上午\/下午)$/i;

/** Other brackets hold a colour or a language. */
function showElapsed(part: string, days: number): string {
  const perDay = { h: 24, m: 24 * 60, s: 24 * 60 * 60 }[part[1]?.toLowerCase() ?? ''];
  // The small addition makes up for products that fall just short of a whole number. For 1.5 days
  // `[h]` gives 36, while `[Magenta]` begins like minutes but is no unit and gives nothing.
  return perDay && isUnit(part) ? String(Math.floor(days * perDay + 1e-6)) : '';
}

function showUnit(
  part: string,
  { date, isHalfDay, isMinute }: { date: Date; isHalfDay: boolean; isMinute: boolean | undefined },
): string {
  const unit = part[0]?.toLowerCase() ?? '';
  const year = String(date.getUTCFullYear());
  if (unit === 'y') return part.length > 2 ? year : year.slice(-2);
  // Three letters give the short name and more give the long one: `mmm` is Mar, and `aaaa` is 星期二.
  if (part.length > 2) {
    const names = { [unit === 'm' ? 'month' : 'weekday']: part.length === 3 ? 'short' : 'long' };
    return date.toLocaleString(unit === 'a' ? 'zh' : 'en', { ...names, timeZone: 'UTC' });
  }
  const hours = date.getUTCHours();
  // On a twelve-hour clock 0 and 12 both show as 12, and 13 as 1.
  const number = {
    m: isMinute ? date.getUTCMinutes() : date.getUTCMonth() + 1,
    d: date.getUTCDate(),
    h: isHalfDay ? hours % 12 || 12 : hours,
    s: date.getUTCSeconds(),
  }[unit];
  return String(number).padStart(part.length, '0');
}
