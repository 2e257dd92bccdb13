export interface DisplayPath {
  /** Empty for a relative path. */
  root: string;
  rest: string;
  separator: "/" | "\\";
}

/** The host spells the bytes of a name that is no UTF-8 as halves of pairs. In old Chinese archives they are GBK. */
export const legiblePath = (path: string) =>
  path.replace(/[\udc80-\udcff]+/gu, (halves) =>
    new TextDecoder("gb18030").decode(Uint8Array.from(halves, (half) => half.charCodeAt(0) & 0xff)),
  );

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
