/** Pieces of work, which an agent writes unasked and a rewind takes back, and files that programs run or obey by themselves. */
import { stat } from "node:fs/promises";
import { delimiter, dirname, isAbsolute, resolve, sep } from "node:path";
import { folded, isWithin, stepsWithin } from "@riziro/storage/files";
import type { AgentGrant } from "@riziro/shared/sessions";

/** Whichever tool or command does it. */
const WRITES = "Write";
export const folderGrant = (folder: string): AgentGrant => ({ toolName: WRITES, folder });

/**
 * Hidden ones are settings, tasks and hooks; the others are what agents are told, packages, and hooks once more. Of the
 * last, the first make a repository or a cache of any folder, and no capture keeps what is in those; the others become
 * options of a command that only reads `*`, and may have waited for them since it was allowed.
 */
const usedByPrograms = new RegExp(
  [
    String.raw`(^|/)(\.(?!context/|git(ignore|keep)$)|node_modules/|(agents|claude)\.md$)`,
    String.raw`(^|/)[\w.-]*hooks/(pre|post|commit|prepare|applypatch|update|reference|push|fsmonitor)[a-z-]*$`,
    String.raw`(^|/)(head|config(\.worktree)?|commondir|cachedir\.tag|pyvenv\.cfg)$`,
    String.raw`(^|[/\s])-\S`,
    // Which program stands behind a name.
    String.raw`(^|/)mise(/config|/mise|/conf\.d/.*)?(\.[^/]+)?\.toml$`,
  ].join("|"),
  "i",
);

/** What lies in a folder of ours is judged by its place there. */
export const isUsedByPrograms = (real: string): boolean =>
  usedByPrograms.test(real.replaceAll(sep, "/").replace(/^.*\/\.riziro\//, ""));

/** A file called "ls" there would run for whoever looks around. People keep such folders among their projects. */
function isOnSearchPath(real: string, searchPath = process.env.PATH ?? ""): boolean {
  const folder = folded(dirname(real));
  return searchPath.split(delimiter).some((entry) => isAbsolute(entry) && folded(resolve(entry)) === folder);
}

/** A piece of work in this folder, and nothing that programs run or obey by themselves. */
function isOrdinaryFile(folder: string, real: string): boolean {
  const path = stepsWithin(folder, real).join("/");
  return path !== "" && isWithin(folder, real) && !usedByPrograms.test(path);
}

/**
 * What must have been allowed to write there: nothing for ordinary files of these folders, elsewhere the file's folder, and
 * the file alone when programs run or obey it, or when what is in it would be lost. Undefined when that cannot be allowed
 * for more than once.
 */
export async function grantsOfWriting(
  reals: readonly string[],
  folders: readonly string[],
  searchPath: string | undefined,
  areKept: (existing: string[]) => Promise<boolean>,
): Promise<AgentGrant[] | undefined> {
  const files = [...new Set(reals)];
  const found = await Promise.all(files.map((file) => stat(file).catch(() => undefined)));
  const existing = files.filter((_, at) => found[at]?.isFile());
  const lost = existing.length === 0 || (await areKept(existing)) ? [] : existing;
  const isFound = (real: string) => lost.includes(real) || isOnSearchPath(real, searchPath);
  const needed = files.filter((real) => isFound(real) || !folders.some((folder) => isOrdinaryFile(folder, real)));
  const alone = needed.filter((real) => isFound(real) || isUsedByPrograms(real));
  if (alone.length > 1) return undefined;
  return needed.map((real) => (alone.includes(real) ? { toolName: WRITES, file: real } : folderGrant(dirname(real))));
}
