import type { DroppedFile, PlacedFile, SavedFile } from "@riziro/shared/messages";
import { heldFileAt, isHeld, type AgentMessage } from "@riziro/shared/waiting-messages";

export interface HeldFiles {
  /** Has its content put somewhere, once, however often a message is tried. Undefined when it is gone. */
  place(sessionId: string, id: string, put: (bytes: Buffer) => Promise<PlacedFile>): Promise<PlacedFile | undefined>;
  forget(sessionId: string, id: string): Promise<void>;
}

export interface SessionFiles {
  saveFiles(sessionId: string, files: DroppedFile[]): Promise<SavedFile[]>;
  attachFile(sessionId: string, path: string): Promise<unknown>;
}

/** A file that was pasted or small is put into the session's folder, and a large one stays where it lies. */
export async function placeFiles(
  sessionId: string,
  files: readonly Pick<AgentMessage["attachments"][number], "filename" | "localPath">[],
  { heldFiles, at }: { heldFiles: Pick<HeldFiles, "place">; at: SessionFiles },
): Promise<PlacedFile[]> {
  const placed: PlacedFile[] = [];
  for (const { filename, localPath } of files) {
    if (!isHeld(localPath)) {
      // The file may have been detached meanwhile, or be gone.
      await at.attachFile(sessionId, localPath);
      placed.push({ filename, path: localPath });
      continue;
    }
    const held = heldFileAt(localPath);
    const file = await heldFiles.place(held.sessionId, held.id, async (bytes) => {
      const [saved] = await at.saveFiles(sessionId, [{ filename, data: bytes.toString("base64") }]);
      if (!saved) throw new Error(`附件「${filename}」保存失败，请重试`);
      return { filename: saved.filename, path: saved.targetPath };
    });
    if (!file) throw new Error(`附件「${filename}」已丢失，请移除后重新添加`);
    placed.push(file);
  }
  return placed;
}
