/*
 * Reads a chart part in one pass and sorts each text by the elements open around it: title, name
 * of a series, category or value. The rows are put together afterwards, from what all series
 * gathered.
 */
import type { Archive } from "./archive";
import { dateText, isDateFormat } from "./number-formats";

/** The figures of a chart as a table: a line for each category, a column for each series. */
export function chartText(archive: Archive, part: string): string {
  const title: string[] = [];
  const series: { name: string; categories: string[]; values: string[] }[] = [];
  const open: string[] = [];
  let place = 0;
  let isDate = false;
  archive.walk(part, {
    open(name, { idx }) {
      open.push(name);
      if (name === "ser") series.push({ name: "", categories: [], values: [] });
      // Points can be left out of a cache, so each text goes to the place that idx names: with 0
      // and 2 alone, the row between them stays blank.
      if (name === "pt") place = Number(idx);
      // Otherwise a date format would carry over to a later cache that names no format.
      if (/Cache$/.test(name)) isDate = false;
    },
    close: () => void open.pop(),
    text(text, parent) {
      const one = series.at(-1);
      if (parent === "formatCode") isDate = isDateFormat(text);
      if (parent === "t" && open.includes("title") && !open.includes("valAx") && !open.includes("catAx"))
        title.push(text);
      else if (parent !== "v" || !one) return;
      else if (open.includes("tx")) one.name += text;
      else if (open.includes("cat") || open.includes("xVal")) {
        one.categories[place] = (isDate && dateText(Number(text))) || text;
      } else if (open.includes("val") || open.includes("yVal")) one.values[place] = text;
    },
  });
  // The first series that has categories labels the rows for all of them.
  const categories = series.find((one) => one.categories.length > 0)?.categories ?? [];
  const length = Math.max(0, ...series.map(({ values }) => values.length));
  const rows = Array.from({ length }, (_, row) =>
    [categories[row], ...series.map(({ values }) => values[row])].map((cell) => cell ?? "").join("\t"),
  );
  return [`[图表：${title.join("")}]`, ["", ...series.map(({ name }) => name)].join("\t"), ...rows].join("\n");
}
