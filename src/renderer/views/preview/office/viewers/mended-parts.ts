import { strFromU8, strToU8, unzipSync, zipSync, type UnzipFileInfo } from "fflate";
import { megabyte } from "./loading";

/** For parts that are text. */
export const inText =
  (mend: (text: string) => string) =>
  (part: Uint8Array): Uint8Array => {
    const text = strFromU8(part);
    const better = mend(text);
    return better === text ? part : strToU8(better);
  };

/** The document with some of its parts as `mend` writes them: the library draws all but a few things. */
export function withMendedParts(
  document: ArrayBuffer,
  isMeant: (name: string) => boolean,
  mend: (part: Uint8Array) => Uint8Array,
): ArrayBuffer {
  if (document.byteLength > 16 * megabyte) return document;
  const bytes = new Uint8Array(document);
  let size = 0;
  const filter = ({ name, originalSize }: UnzipFileInfo) => {
    size += originalSize;
    return isMeant(name) && originalSize < 8 * megabyte;
  };
  try {
    const mended = Object.entries(unzipSync(bytes, { filter })).flatMap(([name, part]) => {
      const better = mend(part);
      return better === part ? [] : [[name, better]];
    });
    if (mended.length === 0 || size > 64 * megabyte) return document;
    return zipSync({ ...unzipSync(bytes), ...Object.fromEntries(mended) }, { level: 0 }).buffer;
  } catch {
    return document; // Whoever shows it says what is wrong.
  }
}
