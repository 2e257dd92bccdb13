/**
 * Files that people attach. They go to the host when they are added; drafts and messages hold only their records. Each
 * document is read in a process of its own, with limits on time and memory. Of one that cannot be read the model is
 * told in words.
 */
import { readFile, stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import type { DocumentReader } from "@riziro/documents";
import type { ConfigLayout } from "@riziro/storage/root";
import type { ChatAttachment } from "@riziro/shared/conversations";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import { createAttachmentFiles, type AttachmentFiles } from "./attachment-files";
import { checkedAttachments } from "./checked-attachments";
import { createWorkspaceFiles, type WorkspaceFiles } from "./workspace-files";

interface AttachmentsPorts {
  layout: Pick<ConfigLayout, "attachmentsDir" | "attachmentBackupsDir">;
  /** Copies of what lies with a Core. Every page may look at them. */
  copiesDir?: string;
  documents: Pick<DocumentReader, "extractText">;
  /** The real path, if this one lies in the folders of that agent session. */
  sessionFileAt(sessionId: string, path: string): string | undefined;
}

/** A path is a chat's own `localPath`, or the absolute one of a file that was given to an agent. */
export interface Attachments extends AttachmentFiles, Pick<WorkspaceFiles, "backUp"> {
  /** The records that a page wants a question to name; throws unless they are files of that conversation. */
  checked(conversationId: string, input: unknown, isKnown: (localPath: string) => boolean): ChatAttachment[];
  /** A file in the folders of an agent session is read only for that session. */
  read(path: string, sessionId?: string): Promise<Buffer>;
  /** Of a chat's picture, the size that every model takes. */
  readForModels(localPath: string): Promise<Buffer>;
  extractText(path: string, sessionId?: string): Promise<string>;
}

export function createAttachments({ layout, copiesDir, documents, sessionFileAt }: AttachmentsPorts): Attachments {
  const { attachmentsDir, attachmentBackupsDir } = layout;
  const files = createAttachmentFiles(attachmentsDir);
  const workspaceFiles = createWorkspaceFiles(
    [attachmentsDir, ...(copiesDir ? [copiesDir] : [])],
    attachmentBackupsDir,
    sessionFileAt,
  );
  const find = (path: string, sessionId?: string) =>
    typeof path === "string" && isAbsolute(path) ? workspaceFiles.find(path, sessionId) : files.find(path);
  return {
    ...files,
    find,
    backUp: workspaceFiles.backUp,
    checked: (conversationId, input, isKnown) => checkedAttachments(conversationId, input, files, isKnown),
    async read(path, sessionId) {
      const place = find(path, sessionId);
      // An agent's files were never checked, and this one is about to be held in memory.
      if ((await stat(place)).size > MAX_ATTACHMENT_SIZE) throw new Error(`文件超过 100MB，无法读取: ${path}`);
      return readFile(place);
    },
    readForModels: async (localPath) => readFile(files.findForModels(localPath)),
    extractText: async (path, sessionId) => documents.extractText(find(path, sessionId)),
  };
}
