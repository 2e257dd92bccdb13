/**
 * Files that a message brings along lie here until it is sent. What lies in a session's folder its agent can read, and the
 * person may still take a file back.
 */
import { createHash } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile, errorCode } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import type { PlacedFile } from "@riziro/shared/messages";

export interface HeldFiles {
  write(sessionId: string, id: string, bytes: Uint8Array): Promise<void>;
  /** Undefined when there is none. */
  read(sessionId: string, id: string): Promise<Buffer | undefined>;
  /** Has its content put somewhere, once, however often a message is tried. Undefined when there is none. */
  place(sessionId: string, id: string, put: (bytes: Buffer) => Promise<PlacedFile>): Promise<PlacedFile | undefined>;
  forget(sessionId: string, id: string): Promise<void>;
  forgetSession(sessionId: string): Promise<void>;
}

export function createHeldFiles(root: string): HeldFiles {
  /** The id of a session may belong to a Core, and be no name for a folder. */
  const folderOf = (sessionId: string) => join(root, createHash("sha256").update(sessionId).digest("hex").slice(0, 32));
  function pathOf(sessionId: string, id: string): string {
    if (!/^[\w-]{1,64}$/.test(id)) throw new Error("附件信息不完整，请重新添加");
    return join(folderOf(sessionId), id);
  }
  const placings = createKeyedQueue();
  const placed = new Map<string, PlacedFile>();
  async function read(sessionId: string, id: string): Promise<Buffer | undefined> {
    try {
      return await readFile(pathOf(sessionId, id));
    } catch (error) {
      if (errorCode(error) === "ENOENT") return undefined;
      throw error;
    }
  }
  return {
    write: (sessionId, id, bytes) => atomicWriteFile(pathOf(sessionId, id), bytes),
    read,
    place(sessionId, id, put) {
      const path = pathOf(sessionId, id);
      return placings.run(path, async () => {
        if (placed.has(path)) return placed.get(path);
        const bytes = await read(sessionId, id);
        if (bytes) placed.set(path, await put(bytes));
        return placed.get(path);
      });
    },
    async forget(sessionId, id) {
      const path = pathOf(sessionId, id);
      placed.delete(path);
      await rm(path, { force: true });
    },
    forgetSession: (sessionId) => rm(folderOf(sessionId), { recursive: true, force: true }),
  };
}
