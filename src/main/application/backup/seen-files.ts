/**
 * Which files of a session's folders have ever been here, in the form that a package gives them. One that is missing by
 * now, and comes in the same form once more, was deleted or renamed here; everything else is news of another computer. No
 * date tells that: copied files keep theirs, and work goes on here before the other computer's files have come.
 */
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile, onDisk, readFolderSync } from "@riziro/storage/files";
import { assertSafePathSegment } from "@riziro/shared/paths";
import { readJson } from "./import/read-json";

/** Packages tell times to two seconds. */
export const CLOCK_GRAIN_MS = 2000;

export const seenFilesPathOf = (folder: string, sessionId: string): string =>
  join(folder, `${assertSafePathSegment(sessionId, "sessionId")}.json`);

export async function readSeenFiles(path: string): Promise<Set<unknown>> {
  const stored = await readJson(path);
  return new Set(Array.isArray(stored) ? stored : []);
}

/** What cannot be noted costs nobody a file: some come back that were deleted. */
export async function addSeenFiles(path: string, forms: readonly string[]): Promise<void> {
  const seen = await readSeenFiles(path);
  const before = seen.size;
  for (const form of forms) seen.add(form);
  if (seen.size === before) return;
  await atomicWriteFile(path, JSON.stringify([...seen])).catch((error: unknown) =>
    console.warn("[数据迁移] 没能记下会话的文件:", error),
  );
}

function namesIn(folder: string): string[] {
  try {
    return readFolderSync(folder).map(({ name }) => name);
  } catch {
    return []; // No package has what nobody may read.
  }
}

/** All files in the folder, by their paths there. `packedAs` is its name in a package. */
export async function formsIn(folder: string, packedAs: string): Promise<Map<string, string>> {
  const forms = new Map<string, string>();
  async function look(path: string): Promise<void> {
    const stats = await lstat(onDisk(join(folder, path))).catch(() => undefined);
    if (stats?.isDirectory()) {
      for (const name of namesIn(join(folder, path))) await look(path ? `${path}/${name}` : name);
    } else if (stats && path) {
      // A link is made anew when it is unpacked, and tells no time.
      const content = stats.isSymbolicLink() ? "" : `${Math.floor(stats.mtimeMs / CLOCK_GRAIN_MS)} ${stats.size}`;
      forms.set(path, `${content} ${packedAs}/${path}`);
    }
  }
  await look("");
  return forms;
}
