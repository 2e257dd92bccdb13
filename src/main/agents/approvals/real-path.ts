/** Paths as a shell takes them, and which files a pattern stands for. */
import { readdir } from "node:fs/promises";
import { isAbsolute, sep } from "node:path";
import { withDriveLetter } from "@riziro/shared/paths";

const MAX_MATCHES = 5000;

/** Without tidying: behind a link, ".." is the parent of where the link leads. */
export function joinAsWritten(folder: string, path: string): string {
  const native = withDriveLetter(path, process.platform);
  return isAbsolute(native) ? native : folder + sep + native;
}

/**
 * As a shell would write them, and rather too many than too few. Undefined when they are beyond counting. `isLike` may
 * look at a name more closely.
 */
export async function matchesOf(
  pattern: string,
  folder: string,
  isLike: (segment: string, name: string) => boolean = () => true,
  namesIn: (folder: string) => Promise<readonly string[]> = (folder) => readdir(folder),
): Promise<string[] | undefined> {
  let found = [""];
  // What has been joined has Windows' own signs in it, which a shell's pattern would not have.
  const segments = pattern.replaceAll(sep, "/").split("/");
  for (const [index, segment] of segments.entries()) {
    const end = index < segments.length - 1 ? "/" : "";
    const next: string[] = [];
    for (const start of found) {
      const names = /[*?[]/.test(segment)
        ? namesLike(segment, await namesIn(joinAsWritten(folder, start)).catch(() => undefined))
        : [segment];
      for (const name of names) if (isLike(segment, name)) next.push(start + name + end);
      if (next.length > MAX_MATCHES) return undefined;
    }
    found = next;
  }
  return found;
}

/** Disks may take `é` as one sign and as two for the same. To a pattern they differ: "?" stands for one, and "e*" for two. */
const withoutCase = (text: string) => (process.platform === "linux" ? text : text.toLowerCase());

function namesLike(segment: string, names: readonly string[] | undefined): string[] {
  // Only the segment's fixed beginning and end are compared: no shell matches more than that.
  const beginning = withoutCase(/^[^*?[]*/.exec(segment)![0]);
  const end = withoutCase(segment.slice(Math.max(...[..."*?[]"].map((sign) => segment.lastIndexOf(sign))) + 1));
  return (names ? [".", "..", ...names] : []).filter(
    (name) =>
      withoutCase(name).startsWith(beginning) &&
      withoutCase(name).endsWith(end) &&
      (!name.startsWith(".") || /^[.[]/.test(segment)),
  );
}

/** A list of signs in a pattern, without any that it excludes and without classes. */
const signList = /\[((?:[a-z]-[a-z]|[A-Z]-[A-Z]|\d-\d|[\p{L}\p{N}_.])+)\]/gu;
/** In some languages a range also holds letters of the other case, and foreign ones. */
const rangeWithKin = (_: string, one: string, other: string) => {
  const range = [one, other].sort().join("-");
  return `${range.toLowerCase()}${range.toUpperCase()}\\u0080-\\u2e7f\\uff00-\\uffef`;
};

/** Whether a shell may put the name in the pattern's place. Also true where shells differ, or quotes may change it. */
export function mayStandFor(pattern: string, name: string): boolean {
  if (/[[(]/.test(pattern.replace(signList, "")) || (pattern.includes("[") && name.includes("["))) return true;
  let rest = withoutCase(name);
  // Piece by piece: an expression with many stars could take for ever.
  const pieces = withoutCase(pattern).split("*");
  return pieces.every((piece, at) => {
    const signs = piece.replace(/\[(.+?)\]|\?|[^\p{L}\p{N}]/gu, (sign, list?: string) =>
      list
        ? `[${list.replace(/(.)-(.)/g, rangeWithKin)}]`
        : sign === "?"
          ? "."
          : `\\u{${sign.codePointAt(0)!.toString(16)}}`,
    );
    const found = new RegExp(`${at === 0 ? "^" : ""}${signs}${at === pieces.length - 1 ? "$" : ""}`, "su").exec(rest);
    rest = rest.slice(found ? found.index + found[0].length : 0);
    return found !== null;
  });
}
