/** Disks take 255 bytes, which are 85 Chinese characters. A count may have to be added. */
const MOST_NAME_BYTES = 240;

/** As much of the name as a disk takes, with its ending. */
export function fittingName(name: string): string {
  if (Buffer.byteLength(name) <= MOST_NAME_BYTES) return name;
  const [ending = ""] = /\.\w{1,10}$/.exec(name) ?? [];
  const beginning = Buffer.from(name).subarray(0, MOST_NAME_BYTES - ending.length);
  // The cut may have gone through a character.
  return beginning.toString().replace(/\uFFFD+$/, "") + ending;
}

/** What the desktops themselves leave in folders and archives. It belongs to no package. */
export const isLeftByDesktop = (name: string): boolean => /^(\.DS_Store|Thumbs\.db|desktop\.ini|__MACOSX)$/i.test(name);
