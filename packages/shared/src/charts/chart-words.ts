/** Numbers and names as people read them. */

/** What was computed ends in digits that nobody meant: 0.1 + 0.2 is written as 0.3. */
const digits = { maximumSignificantDigits: 15 };
const [inGroups, plain] = [true, false].map(
  (useGrouping) => new Intl.NumberFormat("en-US", { ...digits, useGrouping }),
) as [Intl.NumberFormat, Intl.NumberFormat];

/** Long numbers in groups; a year stays as it is written. */
export const inDigits = (value: unknown): string =>
  typeof value === "number" ? (Math.abs(value) >= 10_000 ? inGroups : plain).format(value) : String(value);

const countingWords = [
  [1e12, "万亿"],
  [1e8, "亿"],
  [1e4, "万"],
] as const;

function inWords(value: number): string {
  const [size, word] = countingWords.find(([least]) => Math.abs(value) >= least) ?? [];
  return size ? `${Number((value / size).toPrecision(6))} ${word}` : inDigits(value);
}

/** How an axis writes such values. Where they are counted in "万元", "120 万" would be read wrongly. */
export function tickForm(values: readonly number[], units: readonly string[]) {
  if (units.every((unit) => unit.trim() === "%")) return { formatter: (value: number) => `${inDigits(value)}%` };
  const isLarge = values.some((value) => Math.abs(value) >= 1e6);
  return isLarge && !units.some((unit) => /[千万亿]/.test(unit)) && { formatter: inWords };
}

/** Chinese can be broken anywhere. Other names stay whole, and the chart leaves out those that find no room. */
export function inLines(name: string, most: { perLine: number; lines: number }): string {
  const letters = [...name];
  if (letters.length <= most.perLine || most.perLine < 3 || !/\p{Script=Han}/u.test(name)) return name;
  const count = Math.ceil(letters.length / most.perLine);
  const length = count > most.lines ? most.perLine : Math.ceil(letters.length / count);
  const lines = Array.from({ length: Math.min(count, most.lines) }, (_, line) =>
    letters.slice(line * length, (line + 1) * length).join(""),
  );
  return lines.join("\n") + (count > most.lines ? "…" : "");
}

export function shortened(name: string, most: number): string {
  const letters = [...name];
  return letters.length > most ? `${letters.slice(0, most - 1).join("")}…` : name;
}

const signs: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
export const asMarkup = (text: string) => text.replace(/[&<>"]/g, (sign) => signs[sign]!);
