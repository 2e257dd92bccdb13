/** Numbers and names as people read them. */
/** Long numbers in groups; a year stays as it is written. */
export const inDigits = (value: unknown): string =>
  typeof value === "number" && Math.abs(value) >= 10_000
    ? value.toLocaleString("en-US", { maximumFractionDigits: 20 })
    : String(value);

const counted = (value: number, unit: string) => `${Number(value.toPrecision(6))} ${unit}`;

function inWords(value: number): string {
  const size = Math.abs(value);
  return size >= 1e8 ? counted(value / 1e8, "亿") : size >= 1e4 ? counted(value / 1e4, "万") : inDigits(value);
}

/** How an axis writes such values. Where they are counted in "万元", "120 万" would be read wrongly. */
export function tickForm(values: readonly number[], units: readonly (string | undefined)[]) {
  const isLarge = values.some((value) => Math.abs(value) >= 1e6);
  return isLarge && !units.some((unit) => /[千万亿]/.test(unit ?? "")) && { formatter: inWords };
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
