/**
 * Files that a message brings along lie here until it is sent. What lies in a session's folder its agent can read, and the
 * person may still take a file back.
 */
import { createHash } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile, errorCode } from "@riziro/storage/files";

export interface HeldFiles {
  write(sessionId: string, id: string, bytes: Uint8Array): Promise<void>;
  /** Undefined when there is none. */
  read(sessionId: string, id: string): Promise<Buffer | undefined>;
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
  return {
    write: (sessionId, id, bytes) => atomicWriteFile(pathOf(sessionId, id), bytes),
    async read(sessionId, id) {
      try {
        return await readFile(pathOf(sessionId, id));
      } catch (error) {
        if (errorCode(error) === "ENOENT") return undefined;
        throw error;
      }
    },
    forget: (sessionId, id) => rm(pathOf(sessionId, id), { force: true }),
    forgetSession: (sessionId) => rm(folderOf(sessionId), { recursive: true, force: true }),
  };
}
