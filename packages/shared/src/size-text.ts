const units = ["B", "KB", "MB", "GB", "TB"];

/** How a number of each unit is written. */
const forms = {
  /** Whole kilobytes, and never none of what is there. */
  usual: (value: number, unit: number) => (unit === 1 ? String(Math.ceil(value)) : value.toFixed(unit > 2 ? 2 : 1)),
  /** For small files, and for numbers that run: always as many digits. */
  exact: (value: number, unit: number) => value.toFixed([0, 1, 1][unit] ?? 2),
  /** For lists. */
  short: (value: number, unit: number) => value.toFixed(unit > 0 && value < 10 ? 1 : 0),
};

/** How much room so many bytes take. */
export function sizeText(bytes: number, form: keyof typeof forms = "usual"): string {
  let unit = form === "usual" ? 1 : 0;
  let value = bytes / 1024 ** unit;
  // What is written "1024.0" is one of the next unit.
  while (unit < units.length - 1 && (value >= 1024 || forms[form](value, unit) === "1024.0")) {
    value /= 1024;
    unit++;
  }
  return `${forms[form](value, unit)} ${units[unit]}`;
}

/** For sentences that have their limit in megabytes, too. */
export const megabytes = (bytes: number, digits = 1): string => (bytes / 1024 ** 2).toFixed(digits);
