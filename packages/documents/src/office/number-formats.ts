/** What the format of a cell adds to its number: the figure alone does not tell dollars from yuan, or 60% from 0.6. */
import { isDateSection, sectionsOf } from "@riziro/shared/workbooks";

export const isDateFormat = (code: string): boolean => {
  const [section] = sectionsOf(code);
  return isDateSection(section!) && !section!.signs.some(({ kind }) => kind === "elapsed");
};

export function dateText(days: number, firstDay = Date.UTC(1899, 11, 30)): string | undefined {
  const moment = new Date(firstDay + Math.round(days * 86_400) * 1000);
  if (Number.isNaN(moment.getTime())) return undefined;
  const [day, seconds = ""] = moment.toISOString().split(/[T.]/);
  const time = seconds.replace(/:00$/, "");
  if (days < 1) return time;
  return Number.isInteger(days) ? day : `${day} ${time}`;
}

/** Without what is left over from calculating: 827.900000000001 is 827.9, as its cell shows it. */
export function exactNumber(value: string | number): string {
  const [all, fewer] = [15, 12].map((digits) => String(Number(Number(value).toPrecision(digits))));
  return all!.length - fewer!.length > 3 ? fewer! : all!;
}

/** How to write numbers of this format with all their digits. Undefined when the figure alone says the same. */
export function numberWriter(code: string): ((value: number) => string) | undefined {
  const { signs, condition } = sectionsOf(code)[0]!;
  if (signs.some(({ kind }) => kind === "elapsed")) return duration;
  const places = signs.flatMap(({ kind }, place) => (/^(digit|point|comma|general)$/.test(kind) ? [place] : []));
  const [first = 0, last = -1] = [places[0], places.at(-1)];
  const isPlain = signs.every(({ kind }) => !/^(unknown|slash|power|text|date|halfDay)$/.test(kind));
  // Words among the digits move the point, or stand for other numbers.
  if (condition || !isPlain || places.length === 0 || last - first >= places.length) return undefined;

  const wordsIn = (from: number, to?: number) =>
    signs
      .slice(from, to)
      .map((sign) => (sign.kind === "words" ? sign.text : sign.kind === "percent" ? "%" : ""))
      .join("");
  const before = wordsIn(0, first).replace(/[\s()+-]/g, "");
  const after = wordsIn(last + 1)
    .trim()
    .replace(/^[()-]+|[()]+$/g, "");
  const digits = signs.slice(first, last + 1);
  const thousands = digits.length - 1 - digits.findLastIndex(({ kind }) => kind !== "comma");
  const factor = 100 ** signs.filter(({ kind }) => kind === "percent").length / 1000 ** thousands;
  const width = digits.length > 1 && digits.every((sign) => "text" in sign && sign.text === "0") ? digits.length : 0;
  if (!before && !after && factor === 1 && width === 0) return undefined;
  return (value) => {
    const figure = exactNumber(Math.abs(value) * factor).padStart(width, "0");
    return `${value < 0 ? "-" : ""}${before}${figure}${after}`;
  };
}

function duration(days: number): string {
  const seconds = Math.round(days * 86_400);
  const [minutes, rest] = [Math.floor(seconds / 60) % 60, seconds % 60].map((part) => String(part).padStart(2, "0"));
  return `${Math.floor(seconds / 3600)}:${minutes}${rest === "00" ? "" : `:${rest}`}`;
}
