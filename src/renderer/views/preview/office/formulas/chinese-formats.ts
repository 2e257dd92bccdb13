/**
 * The library writes days of the week in Japanese, and amounts in capitals (大写) in digits. So each such cell gets a
 * format of its own, in which these words stand.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { attribute, cells, encoded } from "./fill-results";

const STYLES = "xl/styles.xml";
const mostUnpacked = 128 * 1024 * 1024;
/**
 * DBNum counts only if General follows in the same section with no quote between them.
 */
const inChinese = /\[DBNum[12]\][^;"]*General|aaa/i;

/** Only what says how cells look is unpacked for this. */
export function hasChineseFormats(workbook: Uint8Array): boolean {
  const filter = ({ name, originalSize }: { name: string; originalSize: number }) =>
    name === STYLES && originalSize < 4 * 1024 * 1024;
  try {
    const styles = unzipSync(workbook, { filter })[STYLES];
    return styles !== undefined && inChinese.test(strFromU8(styles));
  } catch {
    return false; // Whoever shows it says what is wrong.
  }
}

export function writeChineseFormats(workbook: Uint8Array): Uint8Array<ArrayBuffer> {
  // The filter adds up sizes as it goes, so nothing more is unpacked once the sum is over the
  // limit. The workbook is then given back as an unchanged copy.
  let size = 0;
  const parts = unzipSync(workbook, { filter: ({ originalSize }) => (size += originalSize) <= mostUnpacked });
  if (size > mostUnpacked) return new Uint8Array(workbook);
  const styles = strFromU8(parts[STYLES]!);
  const codes = new Map((styles.match(/<numFmt [^>]*>/g) ?? []).map((tag) => [id(tag), attribute(tag, "formatCode")]));
  // A cell's s attribute is an index into this list, so looks with and without children must both
  // be found, in their order.
  const looks: string[] = /<cellXfs.*?<\/cellXfs>/s.exec(styles)?.[0].match(/<xf [^>]*\/>|<xf .*?<\/xf>/gs) ?? [];
  const looksBefore = looks.length;
  const formats: string[] = [];
  const known = new Map<string, number>();

  // Gives the index of a look that differs from the cell's own only in its number format, so font
  // and alignment stay. Cells with the same style and the same words share one look. Without words
  // to write, or past 60,000 looks, the cell keeps its style.
  function styleFor(style: number, value: number): number {
    const code = codes.get(id(looks[style] ?? ""));
    const own = code && inChinese.test(code) ? formatFor(code, value) : undefined;
    if (own === undefined || looks.length > 60_000) return style;
    const key = `${style} ${own}`;
    if (!known.has(key)) {
      const number = 10_000 + formats.length;
      formats.push(`<numFmt numFmtId="${number}" formatCode="${encoded(own).replaceAll('"', "&quot;")}"/>`);
      known.set(key, looks.push(looks[style]!.replace(/numFmtId="\d+"/, `numFmtId="${number}"`)) - 1);
    }
    return known.get(key)!;
  }

  for (const part of Object.keys(parts).filter((name) => /^xl\/worksheets\/[^/]+\.xml$/.test(name))) {
    const changed = strFromU8(parts[part]!).replaceAll(cells, (cell, _column, _row, attributes: string) => {
      const style = / s="(\d+)"/.exec(attributes)?.[1];
      const value = /<v>([^<]+)<\/v>/.exec(cell)?.[1];
      // With another type than n, v is no plain number: for t="s" it is an index into the shared
      // strings.
      if (!style || !value || / t="(?!n")/.test(attributes)) return cell;
      return cell.replace(` s="${style}"`, ` s="${styleFor(Number(style), Number(value))}"`);
    });
    parts[part] = strToU8(changed);
  }
  // New looks go behind the old ones, so the style numbers of untouched cells still hold.
  const added = looks.slice(looksBefore).join("");
  parts[STYLES] = strToU8(
    styles.replace("</numFmts>", `${formats.join("")}</numFmts>`).replace("</cellXfs>", `${added}</cellXfs>`),
  );
  return zipSync(parts, { level: 0 });
}

const id = (tag: string) => attribute(tag, "numFmtId");

/**
 * Undefined leaves the cell's format alone. Otherwise the result is the first section only, with
 * the words in quotes so that they are taken literally.
 */
function formatFor(code: string, value: number): string | undefined {
  const [section = ""] = code.split(";");
  if (!Number.isFinite(value) || value < 0) return undefined;
  const capitals = /\[DBNum([12])\]/i.exec(section)?.[1];
  if (capitals && /General/i.test(section)) {
    const number =
      capitals === "2"
        ? inWords(value, "零壹贰叁肆伍陆柒捌玖", "拾佰仟")
        : inWords(value, "〇一二三四五六七八九", "十百千");
    return number && section.replace(/\[[^\]]*\]/g, "").replace(/General/i, `"${number}"`);
  }
  // The first day of all was a Sunday.
  const day = "日一二三四五六"[(Math.floor(value) + 6) % 7]!;
  // For 45413, (45413 + 6) % 7 is 3, which is 三: aaa gives 三, and aaaa gives 星期三.
  return section.replace(/a{3,}/gi, (sign) => `"${sign.length > 3 ? "星期" : ""}${day}"`);
}

/** 386500 is 叁拾捌万陆仟伍佰. */
function inWords(value: number, digits: string, units: string): string | undefined {
  // Fifteen digits drop the tail of binary fractions: 0.1 + 0.2 is read as 0.3.
  const [whole = "", rest] = String(Number(value.toPrecision(15))).split(".");
  // Groups are named up to 亿, which is enough for twelve digits. Numbers that are printed with an
  // exponent fail here too.
  if (!/^\d{1,12}$/.test(whole)) return undefined;
  const zero = digits[0]!;
  // In 386500 the 3 is at place 5, so it gets 拾, and the 8 at place 4 gets 万. A zero gets no unit,
  // but still its group.
  const written = [...whole].map((sign, index) => {
    const place = whole.length - 1 - index;
    const group = place % 4 === 0 ? ["", "万", "亿"][place / 4]! : "";
    return (sign === "0" ? zero : digits[Number(sign)]! + (units[(place % 4) - 1] ?? "")) + group;
  });
  // The order matters. 10000000001 starts as 壹佰零零亿零零零零万零零零壹; runs of zeros shrink to one, those
  // before 万 and 亿 go, and 亿万 becomes 亿, which leaves 壹佰亿零壹. A zero at the end goes only if
  // something stands before it, so 0 itself remains.
  const text = written
    .join("")
    .replace(new RegExp(`${zero}+`, "g"), zero)
    .replace(new RegExp(`${zero}(?=[万亿])`, "g"), "")
    .replace("亿万", "亿")
    .replace(new RegExp(`(.)${zero}$`), "$1");
  return rest ? `${text}.${[...rest].map((sign) => digits[Number(sign)]).join("")}` : text;
}
