/** Paths as a shell takes them, and which files a pattern stands for. */
import { readdir } from "node:fs/promises";
import { isAbsolute, sep } from "node:path";
import { folded } from "@riziro/storage/files";
import { withDriveLetter } from "@riziro/shared/paths";

const MAX_MATCHES = 5000;

/** Without tidying: behind a link, ".." is the parent of where the link leads. */
export function joinAsWritten(folder: string, path: string): string {
  const native = withDriveLetter(path, process.platform);
  return isAbsolute(native) ? native : folder + sep + native;
}

/** As a shell would write them, and rather too many than too few. Undefined when they are beyond counting. */
export async function matchesOf(pattern: string, folder: string): Promise<string[] | undefined> {
  let found = [""];
  // What has been joined has Windows' own signs in it, which a shell's pattern would not have.
  const segments = pattern.replaceAll(sep, "/").split("/");
  for (const [index, segment] of segments.entries()) {
    const end = index < segments.length - 1 ? "/" : "";
    const next: string[] = [];
    for (const start of found) {
      const names = /[*?[]/.test(segment) ? await namesLike(segment, joinAsWritten(folder, start)) : [segment];
      for (const name of names) next.push(start + name + end);
      if (next.length > MAX_MATCHES) return undefined;
    }
    found = next;
  }
  return found;
}

async function namesLike(segment: string, folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => undefined);
  // Only the segment's fixed beginning and end are compared: no shell matches more than that.
  const beginning = folded(/^[^*?[]*/.exec(segment)![0]);
  const end = folded(segment.slice(Math.max(...[..."*?[]"].map((sign) => segment.lastIndexOf(sign))) + 1));
  return (names ? [".", "..", ...names] : []).filter(
    (name) =>
      folded(name).startsWith(beginning) &&
      folded(name).endsWith(end) &&
      (!name.startsWith(".") || /^[.[]/.test(segment)),
  );
}
