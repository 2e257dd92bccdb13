import { strFromU8, strToU8, unzipSync, zipSync, type UnzipFileInfo } from "fflate";
import { megabyte } from "./loading";

/** The document with some of its parts as `mend` writes them: the library draws all but a few things. */
export function withMendedParts(
  document: ArrayBuffer,
  isMeant: (name: string) => boolean,
  mend: (text: string) => string,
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
      const text = strFromU8(part);
      const better = mend(text);
      return better === text ? [] : [[name, strToU8(better)]];
    });
    if (mended.length === 0 || size > 64 * megabyte) return document;
    return zipSync({ ...unzipSync(bytes), ...Object.fromEntries(mended) }, { level: 0 }).buffer;
  } catch {
    return document; // Whoever shows it says what is wrong.
  }
}
