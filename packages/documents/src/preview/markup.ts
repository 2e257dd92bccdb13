export const escaped = (text: string): string => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);

export const block = (name: string, content: string): string => `<div class="${name}">${content}</div>`;

/** Charts and other objects are often drawings of Windows' or LibreOffice's own, which no browser knows. */
const NOT_SHOWN = "这里的图表或图形不能预览";
export const notShown = { text: `（${NOT_SHOWN}）`, html: `<span class="not-shown">${NOT_SHOWN}</span>` };

/** A page of a document, and how wide it is at its own size: in pixels, as in style sheets. */
export const paper = (width: number, content: string): string =>
  `<div class="paper" style="--page-width:${Math.round(width)}px">${content}</div>`;

/** Pictures are pages, too. `width` is that of what they were made of. */
export function picturePage(png: Uint8Array, width = Buffer.from(png).readUInt32BE(16)): string {
  return paper(width, `<img alt="" src="${pictureAddress(png)}">`);
}

/** A document of which only the words are known: an empty line parts its paragraphs. */
export function textMarkup(text: string): string {
  const paragraphs = text
    .split(/\n{2,}/)
    .map((paragraph) => paragraph.trim())
    .filter(Boolean);
  if (paragraphs.length === 0) return block("office-empty", "没有可提取的文本内容");
  return paragraphs.map((paragraph) => `<p>${escaped(paragraph).replaceAll("\n", "<br>")}</p>`).join("");
}

const pictureTypes: readonly (readonly [string, RegExp])[] = [
  ["image/png", /^\x89PNG/],
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/gif", /^GIF8/],
  ["image/bmp", /^BM/],
  ["image/webp", /^RIFF....WEBP/s],
  ["image/svg+xml", /^\s*<(\?xml|svg)/],
];

/** The address of a picture that stands in the markup itself. Undefined for what no browser draws. */
export function pictureAddress(bytes: Uint8Array): string | undefined {
  const beginning = Buffer.from(bytes.subarray(0, 16)).toString("latin1");
  const type = pictureTypes.find(([, mark]) => mark.test(beginning))?.[0];
  return type && `data:${type};base64,${Buffer.from(bytes).toString("base64")}`;
}

/** Older Office formats put a picture behind headers of many forms; it begins where its own mark stands. */
export function findPicture(bytes: Uint8Array): string | undefined {
  const all = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const places = ["\x89PNG\r\n", "\xff\xd8\xff"].map((mark) => all.indexOf(mark, 0, "latin1")).filter((at) => at >= 0);
  return places.length > 0 ? pictureAddress(all.subarray(Math.min(...places))) : undefined;
}
