interface DisplayPath {
  /** Empty for a relative path. */
  root: string;
  rest: string;
  separator: "/" | "\\";
}

/** Marks that turn the letters around them could make a program look like a picture. */
const HIDDEN = /[\p{Cc}\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu;
const spelledOut = (mark: string) => `[U+${mark.charCodeAt(0).toString(16).toUpperCase().padStart(4, "0")}]`;

/**
 * A path or name as people can trust it, only for them to read. The host spells the bytes of a name that is no UTF-8 as
 * halves of pairs; in old Chinese archives they are GBK.
 */
export const legiblePath = (path: string) =>
  path
    .replace(/[\udc80-\udcff]+/gu, (halves) =>
      new TextDecoder("gb18030").decode(Uint8Array.from(halves, (half) => half.charCodeAt(0) & 0xff)),
    )
    .replace(HIDDEN, spelledOut);

/** Parts a path into where it begins (home, a drive, a network share, the root) and what follows. */
export function splitDisplayPath(path: string): DisplayPath {
  if (/^~[/\\]/.test(path)) return { root: "~", rest: path.slice(2), separator: "/" };
  if (/^[a-z]:[/\\]/i.test(path)) {
    return { root: path.slice(0, 2), rest: path.slice(3), separator: path[2] === "/" ? "/" : "\\" };
  }
  if (path.startsWith("\\\\")) {
    const [server, share, ...rest] = path.split(/[/\\]/).filter(Boolean);
    return { root: share ? `\\\\${server}\\${share}` : "\\\\", rest: rest.join("/"), separator: "\\" };
  }
  if (/^[/\\]/.test(path)) return { root: "/", rest: path.slice(1), separator: "/" };
  return { root: "", rest: path, separator: "/" };
}
