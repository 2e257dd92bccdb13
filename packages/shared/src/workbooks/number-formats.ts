/** What the format of a cell says, sign by sign. */

export type Sign =
  | { kind: "words"; text: string }
  /** Room for a sign, or one that fills the cell. */
  | { kind: "room" }
  | { kind: "digit"; text: string }
  | { kind: "date"; text: string }
  /** Hours, minutes or seconds that count on past a day. */
  | { kind: "elapsed"; text: string }
  | { kind: "halfDay"; text: string }
  | { kind: "general" | "point" | "comma" | "percent" | "slash" | "power" | "text" }
  | { kind: "unknown" };

export interface Section {
  signs: Sign[];
  /** The numbers that it is for, when it says so. */
  condition?: { holds(value: number): boolean; isForNegatives: boolean };
  /** Digits as Chinese numerals: 1 for 一二三, 2 for 壹贰叁, 3 for wide ones. */
  numerals?: 1 | 2 | 3;
  currency?: string;
  /** Names of days and months are in Chinese. */
  isChinese: boolean;
  /** "e" counts the years of another calendar, which we do not know. */
  hasOwnYears?: boolean;
}

/** Those that a file does not spell out, as they are in China. */
const builtIn: Readonly<Record<number, string>> = {
  0: "General",
  1: "0",
  2: "0.00",
  3: "#,##0",
  4: "#,##0.00",
  9: "0%",
  10: "0.00%",
  11: "0.00E+00",
  12: "# ?/?",
  13: "# ??/??",
  14: "yyyy/m/d",
  15: "d-mmm-yy",
  16: "d-mmm",
  17: "mmm-yy",
  18: "h:mm AM/PM",
  19: "h:mm:ss AM/PM",
  20: "h:mm",
  21: "h:mm:ss",
  22: "yyyy/m/d h:mm",
  27: 'yyyy"年"m"月"',
  28: 'm"月"d"日"',
  29: 'm"月"d"日"',
  30: "m-d-yy",
  31: 'yyyy"年"m"月"d"日"',
  32: 'h"时"mm"分"',
  33: 'h"时"mm"分"ss"秒"',
  34: '上午/下午h"时"mm"分"',
  35: '上午/下午h"时"mm"分"ss"秒"',
  36: 'yyyy"年"m"月"',
  37: "#,##0;-#,##0",
  38: "#,##0;[Red]-#,##0",
  39: "#,##0.00;-#,##0.00",
  40: "#,##0.00;[Red]-#,##0.00",
  45: "mm:ss",
  46: "[h]:mm:ss",
  47: "mm:ss.0",
  48: "##0.0E+0",
  49: "@",
  50: 'yyyy"年"m"月"',
  51: 'm"月"d"日"',
  52: 'yyyy"年"m"月"',
  53: 'm"月"d"日"',
  54: 'm"月"d"日"',
  55: '上午/下午h"时"mm"分"',
  56: '上午/下午h"时"mm"分"ss"秒"',
  57: 'yyyy"年"m"月"',
  58: 'm"月"d"日"',
};

export const builtInFormat = (id: number): string | undefined => builtIn[id];

const SIGN =
  /"(?<quoted>[^"]*)"|[\\!](?<escaped>.)|(?<room>[_*].)|\[(?<bracket>[^\]]*)\]|(?<general>General|G\/通用格式)|(?<halfDay>AM\/PM|A\/P|上午\/下午)|(?<power>E[+-])|(?<digit>[0#?])|(?<date>y+|m+|d+|h+|s+|a{3,}|e+)|(?<other>.)/gisu;

const ofOneSign: Readonly<Record<string, Sign>> = {
  ".": { kind: "point" },
  ",": { kind: "comma" },
  "%": { kind: "percent" },
  "/": { kind: "slash" },
  "@": { kind: "text" },
};

const known = new Map<string, readonly Section[]>();

/** The sections of a format: for numbers above zero, below it, for zero, and for texts. */
export function sectionsOf(code: string): readonly Section[] {
  const found = known.get(code);
  if (found) return found;
  const sections: Section[] = [{ signs: [], isChinese: false }];
  for (const { groups = {} } of code.matchAll(SIGN)) {
    const section = sections.at(-1)!;
    if (groups.other === ";") sections.push({ signs: [], isChinese: false });
    else if (groups.bracket !== undefined) readBracket(section, groups.bracket);
    else if (section.hasOwnYears && /^e/i.test(groups.date ?? "")) section.signs.push({ kind: "unknown" });
    else section.signs.push(signOf(groups));
  }
  known.set(code, sections);
  return sections;
}

function signOf({ quoted, escaped, room, general, halfDay, power, digit, date, other }: Record<string, string>): Sign {
  const words = quoted ?? escaped;
  if (words !== undefined) return { kind: "words", text: words };
  if (room) return { kind: "room" };
  if (general) return { kind: "general" };
  if (halfDay) return { kind: "halfDay", text: halfDay };
  if (power) return { kind: "power" };
  if (digit) return { kind: "digit", text: digit };
  if (date) return { kind: "date", text: date.toLowerCase() };
  return ofOneSign[other!] ?? (/[a-z]/i.test(other!) ? { kind: "unknown" } : { kind: "words", text: other! });
}

const conditions: Readonly<Record<string, (value: number, limit: number) => boolean>> = {
  "<": (value, limit) => value < limit,
  ">": (value, limit) => value > limit,
  "<=": (value, limit) => value <= limit,
  ">=": (value, limit) => value >= limit,
  "=": (value, limit) => value === limit,
  "<>": (value, limit) => value !== limit,
};

/** Years of the Republic, of an emperor. */
const OWN_YEARS = /(404|411)$/;
/** Before the four digits of a language stand those of its calendar; 0x13 counts by the moon. */
const isForeignCalendar = (place: string) => ![0, 1, 2, 9, 10, 11, 12].includes((parseInt(place, 16) >> 16) & 0xff);

/** Colours say nothing of the number. */
function readBracket(section: Section, text: string): void {
  const [, numerals] = /^DBNum([123])$/i.exec(text) ?? [];
  const [, elapsed] = /^(h+|m+|s+)$/i.exec(text) ?? [];
  const [, currency, place = ""] = /^\$([^-]*)(?:-(.*))?$/.exec(text) ?? [];
  const [, comparison, limit] = /^(<=|>=|<>|<|>|=)\s*(-?[\d.]+)$/.exec(text) ?? [];
  if (numerals) section.numerals = Number(numerals) as 1 | 2 | 3;
  else if (elapsed) section.signs.push({ kind: "elapsed", text: elapsed.toLowerCase() });
  else if (currency !== undefined) {
    if (currency) section.signs.push({ kind: "words", text: currency });
    if (/804$/.test(place)) section.isChinese = true;
    if (OWN_YEARS.test(place)) section.hasOwnYears = true;
    if (isForeignCalendar(place)) section.signs.push({ kind: "unknown" });
  } else if (comparison) {
    const border = Number(limit);
    section.condition = {
      holds: (value) => conditions[comparison]!(value, border),
      isForNegatives: comparison.startsWith("<") && comparison !== "<>" && border <= 0,
    };
  }
}

export const isDateSection = ({ signs }: Section): boolean =>
  signs.some(({ kind }) => kind === "date" || kind === "elapsed" || kind === "halfDay");
