/** What the fields of a schedule may hold. One value stands for a list of it. */

const CLOCK_TIME = /^([01]\d|2[0-3]):[0-5]\d$/;

export const isWhole = (value: unknown): value is number => Number.isInteger(value);

/**
 * The limit counts entries, duplicates included. An empty list passes, and readers then take the
 * defaults.
 */
const isListOf = (value: unknown, most: number, isOne: (entry: unknown) => boolean) =>
  Array.isArray(value) ? value.length <= most && value.every(isOne) : isOne(value);

export const isTimeOfDay = (value: unknown) =>
  isListOf(value, 10, (time) => typeof time === "string" && CLOCK_TIME.test(time));
export const isDayOfWeek = (value: unknown) => isListOf(value, 7, (day) => isWhole(day) && day >= 0 && day <= 6);
export const isDayOfMonth = (value: unknown) => isListOf(value, 31, (day) => isWhole(day) && day >= 1 && day <= 31);

/**
 * Only a single value has its type checked; the entries of a list pass as they are, so validate
 * them with the checks above. Anything else becomes an empty list, as when "3" is given for a
 * weekday.
 */
const toList =
  <Value>(type: string) =>
  (value: unknown): Value[] =>
    Array.isArray(value) ? (value as Value[]) : typeof value === type ? [value as Value] : [];
export const toTimeOfDayList = toList<string>("string");
export const toDayOfWeekList = toList<number>("number");
export const toDayOfMonthList = toList<number>("number");

export const SCHEDULE_TYPES = ["interval", "once", "daily", "weekly", "monthly"] as const;
