/** Just enough of the XML inside workbooks, which are too large to make trees of. */

/** Each cell of a sheet: the letters of its column, its row, its attributes and what is in it. */
export const cells = /<c r="([A-Z]+)(\d+)"([^>]*?)(?:\/>|>(.*?)<\/c>)/gs;

export const attribute = (tag: string, name: string): string =>
  decoded(new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1] ?? "");

/** The words of a text, without its pronunciation. */
export const plainText = (xml: string): string =>
  [...xml.replaceAll(/<rPh .*?<\/rPh>/gs, "").matchAll(/<t(?: [^>]*)?>([^<]*)</g)]
    .map(([, text]) => decoded(text!))
    .join("");

const entities: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

export const decoded = (text: string): string =>
  text.replaceAll(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (all, hex, decimal, name) =>
    hex || decimal ? String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal)) : (entities[name] ?? all),
  );

export const encoded = (text: string): string =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;").replaceAll('"', "&quot;");
