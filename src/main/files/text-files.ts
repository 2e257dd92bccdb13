/** What a page asks about one file that a text names. A refusal is an answer, and only the log says why. */
import { readFile, stat } from "node:fs/promises";
import { dirname } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { atomicWriteFile, fileStamp } from "@riziro/session-store/files";
import type { PathFinder } from "./path-finder";
import type { Reach } from "./reach";

const MAX_TEXT_BYTES = 10 * 1024 * 1024;

interface TextFileParts {
  reach: Reach;
  find: PathFinder;
  follow(access: unknown, ...folders: string[]): Promise<void>;
}

export function registerTextFiles(messages: PageMessages, { reach, find, follow }: TextFileParts): void {
  // Finds the path, then asks whether it is in reach. The callers go on with the real path
  // returned here; undefined means refused, and the log has the path.
  async function inReach(message: string, path: unknown, access: unknown): Promise<string | undefined> {
    const found = await find(path, access);
    const real = found && (await reach.readablePath(found, access));
    if (!real) console.warn(`[IPC] ${message} 拒绝越界路径:`, found ?? path);
    return real;
  }

  messages.handle("file:describe-path", async (_, given, access) => {
    const path = await find(given, access);
    const found = path && (await stat(path).catch(() => undefined));
    // Nothing found and nothing there are the same answer for the page.
    if (!path || !found) return { kind: "missing" as const };
    if (await reach.readablePath(path, access)) {
      if (found.isDirectory()) return { kind: "directory" as const, path };
      // Whoever shows it wants to hear when it changes.
      await follow(access, dirname(path));
      return { kind: "file" as const, path, revision: fileStamp(path) ?? "", size: found.size };
    }
    console.warn("[IPC] file:describe-path 拒绝越界路径:", path);
    return { kind: "denied" as const };
  });

  messages.handle("file:resolve-and-read", async (_, path, access) => {
    const real = await inReach("file:resolve-and-read", path, access);
    const found = real && (await stat(real).catch(() => undefined));
    // Null stands for every failure the page can expect: refused, missing, a folder, or more than
    // 10 MiB.
    return real && found && found.isFile() && found.size <= MAX_TEXT_BYTES
      ? { content: await readFile(real, "utf8") }
      : null;
  });

  messages.handle("file:write-text", async (_, path, content, access) => {
    // Content that is no string ends in `false` before any path is looked up.
    const real = typeof content === "string" && (await inReach("file:write-text", path, access));
    // A file that the program keeps for itself is not written, even when it is in reach.
    if (!real || (await reach.isKeptByProgram(real))) return false;
    const before = await stat(real).catch(() => undefined);
    // The mask drops the file type from the mode: 0o100755 becomes 0o755, so a script stays
    // executable after it is saved. A new file gets 0o644.
    await atomicWriteFile(real, content, before ? before.mode & 0o777 : 0o644);
    return true;
  });
}
