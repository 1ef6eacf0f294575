const form =
  /^(\d{4})-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])[Tt](?:[01]\d|2[0-3]):[0-5]\d:(?:[0-5]\d|60)(?:\.\d+)?(?:[Zz]|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/;

/** Whether a text names a moment on a day that the calendar has. */
export function isDateTime(text: string): boolean {
  const [, year = 0, month = 0, day = Infinity] = (form.exec(text) ?? []).map(Number);
  // The calendar repeats every 400 years, and `Date.UTC` takes the years below 100 for 19xx.
  return day <= new Date(Date.UTC(2000 + (year % 400), month, 0)).getUTCDate();
}
