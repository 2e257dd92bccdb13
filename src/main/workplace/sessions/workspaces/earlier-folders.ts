/**
 * Versions before 0.1.0 had the folder of each session directly in that of its workspace. They come to the others, also
 * when such a version was used in between. A link stays behind: other sessions, messages and people have noted the path.
 */
import { lstatSync, readdirSync, rmdirSync, symlinkSync } from "node:fs";
import { dirname, extname, join } from "node:path";
import { ensureFolder, renamePatiently } from "@riziro/storage/files";
import { isSessionUuid } from "@riziro/storage/sessions";

export function takeInEarlierFolders(workspaceFolder: string): void {
  for (const id of earlierSessionsIn(workspaceFolder)) {
    try {
      const former = join(workspaceFolder, id);
      joinFolders(former, join(workspaceFolder, "sessions", id));
      symlinkSync(join("sessions", id), former, "junction");
    } catch (error) {
      console.warn(`[Agent 会话] 旧版本的会话文件夹没有完全移到新的位置 (${id}):`, error);
    }
  }
}

const isFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

export function earlierSessionsIn(workspaceFolder: string): string[] {
  try {
    const names = isFolder(workspaceFolder) ? readdirSync(workspaceFolder) : [];
    return names.filter((name) => isSessionUuid(name) && isFolder(join(workspaceFolder, name)));
  } catch {
    return []; // Whoever works there is told.
  }
}

/** At the new place an agent may have worked already. Of two files with one name both stay. */
function joinFolders(from: string, to: string): void {
  if (!isFolder(to)) {
    ensureFolder(dirname(to));
    return renamePatiently(from, to);
  }
  for (const name of readdirSync(from)) {
    const [source, target] = [join(from, name), join(to, name)];
    if (isFolder(source) && isFolder(target)) joinFolders(source, target);
    else renamePatiently(source, freePath(target));
  }
  rmdirSync(from);
}

function freePath(path: string): string {
  const ending = extname(path);
  const stem = ending ? path.slice(0, -ending.length) : path;
  let free = path;
  for (let count = 1; lstatSync(free, { throwIfNoEntry: false }); count++) free = `${stem}-${count}${ending}`;
  return free;
}
