import { openKeptDrafts } from "../state/drafts/kept-drafts";
import { createAttachmentTray, type AttachmentTray, type TrayEntry } from "./attachment-tray";
import { conversationKeeper } from "./file-keeper";

interface DraftTray {
  tray: AttachmentTray;
  /** Another window has changed the list. */
  take(entries: readonly TrayEntry[]): void;
}

const kept = openKeptDrafts<readonly TrayEntry[]>("attachments", "草稿的附件");
const trays = new Map<string, DraftTray>();
let isFollowing = false;

/** The files of a conversation's or a session's draft: the same in every window, and after a restart. */
export function draftTrayOf(conversationId: string, keeperOf = conversationKeeper): AttachmentTray {
  const known = trays.get(conversationId);
  if (known) return known.tray;
  followOthers();
  const tray = createAttachmentTray(keeperOf(conversationId), []);
  let saved = "[]";

  function take(stored: readonly TrayEntry[], isOwn: (entry: TrayEntry) => boolean): void {
    saved = JSON.stringify(stored);
    tray.update((entries) => [...stored, ...entries.filter(isOwn)]);
  }
  trays.set(conversationId, { tray, take: (entries) => take(entries, ({ attachment }) => !attachment) });
  kept.read(conversationId).then(
    // Somebody may have been quicker than the disk.
    (stored) => stored && take(stored, ({ key }) => !stored.some((entry) => entry.key === key)),
    (error: unknown) => console.error("[附件] 读取草稿的附件失败:", error),
  );
  tray.subscribe(() => {
    const entries = tray.entries().filter(({ attachment }) => attachment);
    const text = JSON.stringify(entries);
    if (text === saved) return;
    saved = text;
    kept.write([[conversationId, entries.length > 0 ? entries : null]]);
  });
  return tray;
}

/** Tells in which drafts files lie, also in those that this window has not shown yet. */
export async function findDraftsWithFiles(): Promise<(conversationId: string) => boolean> {
  const stored = await kept.readAll();
  return (id) => stored.has(id) || (trays.get(id)?.tray.entries().length ?? 0) > 0;
}

/** For as long as the page lives. */
function followOthers(): void {
  if (isFollowing) return;
  isFollowing = true;
  kept.follow((changes) => changes.forEach(([id, entries]) => trays.get(id)?.take(entries ?? [])));
}

/** The conversation is deleted, and its files with it. */
export function forgetDraftAttachments(conversationId: string): void {
  trays.delete(conversationId);
  kept.forget([conversationId]).catch((error: unknown) => console.warn("[附件] 清理失败:", error));
}
