/** Days as spreadsheets count them: 1 is 1900-01-01, and that year has a 29th of February. */
const dayMs = 86_400_000;
const epoch = Date.UTC(1899, 11, 30) / dayMs;

/** Months and days beyond their range count on into the next ones. */
export function serialOf(year: number, month: number, day: number): number {
  const serial = Date.UTC(year < 1900 ? year + 1900 : year, month - 1, day) / dayMs - epoch;
  return serial < 61 ? serial - 1 : serial;
}

interface Day {
  year: number;
  month: number;
  day: number;
}

export function dayOf(serial: number): Day {
  const whole = Math.floor(serial);
  if (whole === 0) return { year: 1900, month: 1, day: 0 };
  if (whole === 60) return { year: 1900, month: 2, day: 29 };
  const date = new Date((whole + epoch + (whole < 60 ? 1 : 0)) * dayMs);
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() };
}

/** Of a month; 0 is the December before. */
export const lastDayOf = (year: number, month: number): number => new Date(Date.UTC(year, month, 0)).getUTCDate();

/** The same day of a later or earlier month, or its last one. */
export function addMonths(serial: number, months: number): number {
  const { year, month, day } = dayOf(serial);
  const last = lastDayOf(year, month + Math.trunc(months));
  return serialOf(year, month + Math.trunc(months), Math.min(day, last));
}

/** 0 is a Sunday. */
export const weekdayOf = (serial: number): number => (((Math.floor(serial) - 1) % 7) + 7) % 7;
