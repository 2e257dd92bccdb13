/*
 * Works out paragraph numbers from two parts of a Word file, read once at the start: the lists
 * with their levels, and the styles that can bring a list along. The function handed back keeps
 * running counts between calls, so it has to be called once for each paragraph, in the order of
 * the document.
 */
import { numeral, type NumberFormat } from "../numerals";
import type { Archive } from "./archive";

interface Level {
  start: number;
  format: NumberFormat;
  /** "第%1条": the sign stands for the number of the first level. */
  text: string;
  /** The paragraph style that is numbered on this level. */
  style?: string;
  /** Numbers of other levels are written in digits too. */
  isPlain: boolean;
}

/** What a paragraph says of its number, itself or through its style. */
export interface Numbered {
  list?: string;
  /**
   * Counted from 0, as the places in the array of levels are.
   */
  depth?: number;
}

/** Written otherwise in each language, and all the same to Chinese readers. */
const formats: Readonly<Record<string, NumberFormat>> = {
  chineseCountingThousand: "chineseCounting",
  ideographDigital: "chineseCounting",
  japaneseCounting: "chineseCounting",
  taiwaneseCounting: "chineseCounting",
  taiwaneseCountingThousand: "chineseCounting",
  ideographLegalTraditional: "chineseLegalSimplified",
  decimalEnclosedCircleChinese: "decimalEnclosedCircle",
};

/** Tells, paragraph by paragraph, the number that Word sets before it: it stands nowhere in the text. */
export function createClauseNumbers(archive: Archive) {
  const { levelsOf, restarts } = readLists(archive);
  const styles = readStyles(archive);
  // Kept by the array of levels, not by list: lists that use the same definition go on counting
  // together.
  const counts = new Map<object, number[]>();
  // Lists already met; their restarts apply only at the first paragraph.
  const begun = new Set<string>();

  return (own: Numbered, style: string | undefined): string => {
    const inherited = styles.numberingOf(style);
    // The paragraph's own list wins. One without a definition, such as 0, yields no number even
    // when the style has a list.
    const list = own.list ?? inherited.list;
    const levels = list === undefined ? undefined : levelsOf(list);
    if (list === undefined || !levels) return "";
    // A style may name its list but no depth; the level that names this style then tells it.
    const ofStyle = levels.findIndex((level) => level?.style !== undefined && level.style === inherited.style);
    const depth = own.depth ?? (own.list === undefined && ofStyle >= 0 ? ofStyle : (inherited.depth ?? 0));
    const level = levels[depth];
    if (!level || level.format === "bullet") return "";
    const count = counts.get(levels) ?? [];
    counts.set(levels, count);
    // One less than the start, because the step below adds one before the number is shown.
    if (!begun.has(list)) for (const [place, start] of restarts.get(list) ?? []) count[place] = start - 1;
    begun.add(list);
    count[depth] = (count[depth] ?? level.start - 1) + 1;
    // Cutting off deeper levels makes them start again: after counts 2 and 3, a paragraph on the
    // first level leaves only 3.
    count.length = depth + 1;
    // With counts 3 and 2 in decimal, "%1.%2" becomes "3.2". A level not yet counted shows its
    // start.
    return level.text.replace(/%(\d)/g, (_, sign: string) => {
      const place = Number(sign) - 1;
      const other = levels[place];
      return numeral(count[place] ?? other?.start ?? 1, level.isPlain ? "decimal" : other?.format);
    });
  };
}

function readLists(archive: Archive) {
  const definitions = new Map<string, Level[]>();
  const uses = new Map<string, string>();
  const restarts = new Map<string, Map<number, number>>();
  // The walk relies on order: definitions stand before the lists that use them, and child elements
  // fill whatever was opened last.
  let levels: Level[] = [];
  let level: Level | undefined;
  let list = "";
  let place = 0;
  archive.walk("word/numbering.xml", {
    open(name, attributes) {
      const value = attributes["w:val"] ?? "";
      if (name === "abstractNum") definitions.set(attributes["w:abstractNumId"] ?? "", (levels = []));
      else if (name === "num") list = attributes["w:numId"] ?? "";
      else if (name === "abstractNumId") uses.set(list, value);
      else if (name === "lvlOverride") place = Number(attributes["w:ilvl"]);
      else if (name === "startOverride") {
        restarts.set(list, (restarts.get(list) ?? new Map<number, number>()).set(place, Number(value)));
      } else if (name === "lvl") {
        level = { start: 1, format: "decimal", text: "", isPlain: false };
        // Once a list has been opened, a level belongs to an override; it is not stored, so the
        // shared definition stays unchanged.
        if (!list) levels[Number(attributes["w:ilvl"])] = level;
      } else if (!level) return;
      else if (name === "start") level.start = Number(value);
      else if (name === "numFmt") level.format = formats[value] ?? (value as NumberFormat);
      else if (name === "lvlText") level.text = value;
      else if (name === "pStyle") level.style = value;
      else if (name === "isLgl") level.isPlain = !/^(0|false)$/.test(value);
    },
  });
  return { levelsOf: (id: string) => definitions.get(uses.get(id) ?? ""), restarts };
}

function readStyles(archive: Archive) {
  const styles = new Map<string, Numbered & { base?: string }>();
  let style: Numbered & { base?: string } = {};
  let standard: string | undefined;
  archive.walk("word/styles.xml", {
    open(name, attributes) {
      const value = attributes["w:val"];
      if (name === "style") {
        const id = attributes["w:styleId"] ?? "";
        styles.set(id, (style = {}));
        // Paragraphs that name no style are looked up under this one.
        if (attributes["w:type"] === "paragraph" && attributes["w:default"]) standard = id;
      } else if (name === "basedOn") style.base = value;
      else if (name === "numId") style.list = value;
      else if (name === "ilvl") style.depth = Number(value);
    },
  });
  return {
    /** With the style that numbers: the paragraph's own or one that it is based on. */
    numberingOf(id = standard): Numbered & { style?: string } {
      // Ends the search when styles are based on each other in a circle.
      const seen = new Set<string>();
      for (let next = id; next !== undefined && !seen.has(next); next = styles.get(next)?.base) {
        seen.add(next);
        const found = styles.get(next);
        // List and depth come from the same style; a depth set on a style without a list is passed
        // over.
        if (found?.list !== undefined) return { ...found, style: next };
      }
      return {};
    },
  };
}
