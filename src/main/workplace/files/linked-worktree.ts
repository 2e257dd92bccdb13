import { lstat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { readPlainFile, realPathOf } from "@riziro/storage/files";
import { gitFolderOf, sharedGitFolderOf } from "@riziro/storage/git";

const LONGEST_POINTER = 8 * 1024;

/**
 * Where the repository lies whose linked worktree holds this path. Both must say so: either of them alone could name any
 * folder.
 */
export async function mainFolderOf(real: string): Promise<string | undefined> {
  for (let folder = real; folder !== dirname(folder); folder = dirname(folder)) {
    const pointer = join(folder, ".git");
    const entry = await lstat(pointer).catch(() => undefined);
    if (!entry) continue;
    const shared = entry.isFile() ? sharedGitFolderOf(pointer) : "";
    if (basename(shared) !== ".git") return undefined;
    const own = gitFolderOf(pointer);
    const named = await readPlainFile(join(own, "gitdir"), LONGEST_POINTER).then(String, () => "");
    const isMutual = named !== "" && (await realPathOf(resolve(own, named.trim()))) === pointer;
    return isMutual ? realPathOf(dirname(shared)) : undefined;
  }
  return undefined;
}
