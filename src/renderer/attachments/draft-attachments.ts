import { createAttachmentTray, type AttachmentTray, type TrayEntry } from "./attachment-tray";
import { conversationKeeper } from "./file-keeper";

const trays = new Map<string, AttachmentTray>();
const storageKeyOf = (conversationId: string) => `riziro-draft-attachments:${conversationId}`;

/** The files of a conversation's or a session's draft: the same in every window, and after a restart. */
export function draftTrayOf(conversationId: string, keeperOf = conversationKeeper): AttachmentTray {
  const known = trays.get(conversationId);
  if (known) return known;
  const key = storageKeyOf(conversationId);
  const tray = createAttachmentTray(keeperOf(conversationId), readEntries(key));
  tray.subscribe(() => {
    const saved = tray.entries().filter(({ attachment }) => attachment);
    try {
      if (saved.length > 0) localStorage.setItem(key, JSON.stringify(saved));
      else localStorage.removeItem(key);
    } catch (error) {
      console.warn("[ChatView] 保存草稿附件失败:", error);
    }
  });
  trays.set(conversationId, tray);
  return tray;
}

/** Follows what other windows do to drafts, for as long as the page lives. */
addEventListener("storage", ({ key }) => {
  for (const [conversationId, tray] of trays) {
    if (key !== storageKeyOf(conversationId)) continue;
    tray.update((entries) => [...readEntries(key), ...entries.filter(({ attachment }) => !attachment)]);
  }
});

/** The conversation is deleted, and its files with it. */
export function forgetDraftAttachments(conversationId: string): void {
  trays.delete(conversationId);
  localStorage.removeItem(storageKeyOf(conversationId));
}

function readEntries(key: string): TrayEntry[] {
  try {
    return (JSON.parse(localStorage.getItem(key) ?? "[]") as TrayEntry[]).filter(
      ({ key, filename, attachment, problem = "" }) =>
        [key, filename, problem, attachment?.localPath, attachment?.mediaType].every((one) => typeof one === "string"),
    );
  } catch {
    return [];
  }
}
