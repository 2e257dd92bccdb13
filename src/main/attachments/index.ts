import { readFile } from "node:fs/promises";
import { isAbsolute } from "node:path";
import type { DocumentReader } from "@riziro/core/documents";
import type { ConfigLayout } from "@riziro/session-store/root";
import type { ChatAttachment } from "@riziro/shared/conversations";
import { createAttachmentFiles, type AttachmentFiles } from "./attachment-files";
import { checkedAttachments } from "./checked-attachments";
import { createWorkspaceFiles, type WorkspaceFiles } from "./workspace-files";

export interface AttachmentsPorts {
  layout: Pick<ConfigLayout, "attachmentsDir" | "attachmentBackupsDir" | "agentWorkspacesDir" | "sessionWorkspacesDir">;
  documents: Pick<DocumentReader, "extractText">;
}

/** A path is a chat's own `localPath`, or the absolute one of a file that was given to an agent. */
export interface Attachments extends Omit<AttachmentFiles, "find">, Pick<WorkspaceFiles, "backUp"> {
  /** The records that a page wants a question to name; throws unless they are files of that conversation. */
  checked(conversationId: string, input: unknown, isKnown: (localPath: string) => boolean): ChatAttachment[];
  read(path: string): Promise<Buffer>;
  extractText(path: string): Promise<string>;
}

export function createAttachments({ layout, documents }: AttachmentsPorts): Attachments {
  const { attachmentsDir, attachmentBackupsDir, agentWorkspacesDir, sessionWorkspacesDir } = layout;
  const files = createAttachmentFiles(attachmentsDir);
  const workspaceFiles = createWorkspaceFiles(
    [attachmentsDir, agentWorkspacesDir, sessionWorkspacesDir],
    attachmentBackupsDir,
  );
  const find = (path: string) => (typeof path === "string" && isAbsolute(path) ? workspaceFiles : files).find(path);
  return {
    ...files,
    backUp: workspaceFiles.backUp,
    checked: (conversationId, input, isKnown) => checkedAttachments(conversationId, input, files, isKnown),
    read: async (path) => readFile(find(path)),
    extractText: async (path) => documents.extractText(find(path)),
  };
}
