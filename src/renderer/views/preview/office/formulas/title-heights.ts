/**
 * A row whose height is not stated is as high as what stands in it. The library leaves merged cells out of that, and cuts
 * the titles that other programs and agents write.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { attribute, cells } from "@riziro/shared/workbooks";

const STYLES = "xl/styles.xml";
const SHEET = /^xl\/worksheets\/[^/]+\.xml$/;
const mostUnpacked = 128 * 1024 * 1024;
/** Of a line, to the size of its letters, as Excel has it for Chinese fonts. */
const LINE_HEIGHT = 1.3;
const USUAL_HEIGHT = 15;

/** The workbook with these heights, or undefined when it needs none. */
export function giveTitlesRoom(workbook: Uint8Array): Uint8Array<ArrayBuffer> | undefined {
  let size = 0;
  const filter = ({ name, originalSize }: { name: string; originalSize: number }) =>
    (name === STYLES || SHEET.test(name)) && (size += originalSize) <= mostUnpacked;
  const parts = unzipSync(workbook, { filter });
  if (size > mostUnpacked || !parts[STYLES]) return undefined;
  const sizes = letterSizes(strFromU8(parts[STYLES]));
  const changed: Record<string, Uint8Array> = {};
  for (const [name, bytes] of Object.entries(parts)) {
    if (name === STYLES) continue;
    const xml = strFromU8(bytes);
    const grown = withTitleHeights(xml, sizes);
    if (grown !== xml) changed[name] = strToU8(grown);
  }
  return Object.keys(changed).length > 0 ? zipSync({ ...unzipSync(workbook), ...changed }, { level: 0 }) : undefined;
}

/** By the style of a cell. */
function letterSizes(styles: string): number[] {
  const fonts = /<fonts.*?<\/fonts>/s.exec(styles)?.[0].match(/<font\/>|<font>.*?<\/font>/gs) ?? [];
  const looks = /<cellXfs.*?<\/cellXfs>/s.exec(styles)?.[0].match(/<xf\b[^>]*>/g) ?? [];
  return looks.map((look) => Number(/<sz val="([\d.]+)"/.exec(fonts[Number(attribute(look, "fontId"))] ?? "")?.[1]));
}

function withTitleHeights(xml: string, sizes: readonly number[]): string {
  // Within one row: what goes over several has their room.
  const titles = new Set(
    [...xml.matchAll(/<mergeCell ref="([A-Z]+(\d+)):[A-Z]+(\d+)"/g)].flatMap(([, first, top, bottom]) =>
      top === bottom ? first! : [],
    ),
  );
  if (titles.size === 0) return xml;
  return xml.replace(/<row ([^>]*[^>/])>(.*?)<\/row>/gs, (row, attributes: string, content: string) => {
    if (/\bht="/.test(attributes)) return row;
    // The library still has to find the height of a row with other texts in it.
    const written = [...content.matchAll(cells)].filter(([, , , , text]) => text);
    if (!written.every(([, column, number]) => titles.has(`${column}${number}`))) return row;
    const letters = written.map(([, , , look]) => sizes[Number(/ s="(\d+)"/.exec(look!)?.[1] ?? 0)] ?? 0);
    const height = Math.max(0, ...letters) * LINE_HEIGHT;
    return height > USUAL_HEIGHT ? `<row ht="${height.toFixed(2)}" ${attributes}>${content}</row>` : row;
  });
}
