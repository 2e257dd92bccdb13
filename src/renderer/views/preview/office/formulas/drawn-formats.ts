/**
 * The library draws some formats as they are elsewhere: dates in Japanese, amounts in capitals (大写) in digits, minutes as
 * months. What it would draw is written for it.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { attribute, builtInFormat, cells, encoded, numberText } from "@riziro/shared/workbooks";

const STYLES = "xl/styles.xml";
const BOOK = "xl/workbook.xml";
const mostUnpacked = 128 * 1024 * 1024;
const mostLooks = 60_000;

/** Formats that a file does not spell out, and that are other ones in China. */
const drawnOtherwise = (id: number) => id === 14 || id === 22 || (id >= 27 && id <= 40) || id >= 50;

const words = String.raw`(?:"[^"]*"|[\\!].|[^\0-\x7f])+`;
/** In these formats each number needs words of its own. */
const ownWords = new RegExp(
  String.raw`\[DBNum|a{3}|上午\/下午|\[\$-804\][^;]*(?:ddd|mmm)|h\]?${words}m|m\]?${words}s`,
  "i",
);

/** The format as the library knows it: "!" and "G/通用格式" are only written in China. */
const plain = (code: string) =>
  code
    .replace(/"[^"]*"|\\.|!(.)/g, (all, sign?: string) => (sign === undefined ? all : `\\${sign}`))
    .replaceAll("G/通用格式", "General");

interface Look {
  xml: string;
  /** Undefined for one that the library draws as it should. */
  code?: string;
}

function looksIn(styles: string): Look[] {
  const codes = new Map((styles.match(/<numFmt [^>]*>/g) ?? []).map((tag) => [id(tag), attribute(tag, "formatCode")]));
  const looks = /<cellXfs.*?<\/cellXfs>/s.exec(styles)?.[0].match(/<xf\b[^>]*\/>|<xf\b.*?<\/xf>/gs) ?? [];
  return looks.map((xml) => {
    const code = codes.get(id(xml));
    if (code !== undefined) return ownWords.test(code) || plain(code) !== code ? { xml, code } : { xml };
    return drawnOtherwise(Number(id(xml))) ? { xml, code: builtInFormat(Number(id(xml))) } : { xml };
  });
}

const id = (tag: string) => attribute(tag, "numFmtId");

export const hasOtherFormats = (styles: string): boolean => looksIn(styles).some(({ code }) => code !== undefined);

/** The workbook with what the library would draw otherwise, or undefined when there is nothing of that kind. */
export function writeFormats(workbook: Uint8Array): Uint8Array<ArrayBuffer> | undefined {
  let size = 0;
  const parts = unzipSync(workbook, { filter: ({ originalSize }) => (size += originalSize) <= mostUnpacked });
  if (size > mostUnpacked || !parts[STYLES]) return undefined;
  const styles = strFromU8(parts[STYLES]);
  if (!hasOtherFormats(styles)) return undefined;
  const isFrom1904 = /<workbookPr [^>]*date1904="(1|true)"/.test(parts[BOOK] ? strFromU8(parts[BOOK]) : "");
  const looks = looksIn(styles);
  const formats: string[] = [];
  const withFormat = ({ xml }: Look, code: string): string => {
    const number = 10_000 + formats.length;
    formats.push(`<numFmt numFmtId="${number}" formatCode="${encoded(code)}"/>`);
    return xml.replace(/ numFmtId="\d+"|(?<=<xf)/, ` numFmtId="${number}"`);
  };
  const written = looks.map((look) => (look.code === undefined ? look.xml : withFormat(look, plain(look.code))));
  const known = new Map<string, number>();

  function styleFor(style: number, value: number): number {
    const look = looks[style];
    if (!look?.code || !ownWords.test(look.code) || written.length > mostLooks) return style;
    const text = numberText(look.code, value, isFrom1904);
    if (text === undefined) return style;
    const key = `${style} ${text}`;
    if (!known.has(key)) {
      const quoted = `"${text.replaceAll('"', "”")}"`;
      known.set(key, written.push(withFormat(look, `${quoted};${quoted};${quoted}`)) - 1);
    }
    return known.get(key)!;
  }

  for (const part of Object.keys(parts).filter((name) => /^xl\/worksheets\/[^/]+\.xml$/.test(name))) {
    const changed = strFromU8(parts[part]!).replaceAll(cells, (cell, _column, _row, attributes: string) => {
      const style = / s="(\d+)"/.exec(attributes)?.[1];
      const value = /<v>([^<]+)<\/v>/.exec(cell)?.[1];
      if (!style || !value || / t="(?!n")/.test(attributes)) return cell;
      return cell.replace(` s="${style}"`, ` s="${styleFor(Number(style), Number(value))}"`);
    });
    parts[part] = strToU8(changed);
  }
  parts[STYLES] = strToU8(
    withNumberFormats(styles, formats.join("")).replace(
      /(<cellXfs[^>]*>).*?<\/cellXfs>/s,
      (_, start: string) => `${start}${written.join("")}</cellXfs>`,
    ),
  );
  return zipSync(parts, { level: 0 });
}

/** A workbook with built-in formats alone has no list of others. */
function withNumberFormats(styles: string, formats: string): string {
  if (/<\/numFmts>/.test(styles)) return styles.replace("</numFmts>", `${formats}</numFmts>`);
  return styles
    .replace(/<numFmts[^>]*\/>/, "")
    .replace(/<styleSheet[^>]*>/, (start) => `${start}<numFmts>${formats}</numFmts>`);
}
