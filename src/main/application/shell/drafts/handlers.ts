/*
 * Connects the messages of pages to the draft store and the held files, and tells other windows
 * what changed. Kinds and keys are checked at run time before the store sees them, since the kind
 * becomes a folder name.
 */
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { DraftChange, DraftKind, HeldFile } from "@riziro/shared/messages";
import type { DraftStore } from "./draft-store";
import type { HeldFiles } from "./held-files";

/**
 * The type does not demand completeness: a DraftKind left out here still compiles, but its
 * messages are refused.
 */
const kinds: readonly DraftKind[] = [
  "chat",
  "agent",
  "attachments",
  "sent-messages",
  "waiting-messages",
  "edited-files",
  "edited-messages",
  "begun-answers",
  "quick-task",
];

export function registerDraftHandlers(messages: PageMessages, store: DraftStore, files: HeldFiles): void {
  function checked(kind: DraftKind, changes: readonly DraftChange[] = []): DraftKind {
    if (!kinds.includes(kind)) throw new Error("没有这种草稿");
    if (!changes.every(([key]) => typeof key === "string")) throw new Error("草稿不完整");
    return kind;
  }

  function tellOthers(window: DesktopWindow, kind: DraftKind, changes: readonly DraftChange[]): void {
    // Nobody follows what another window types into an earlier message, an answer or a quick task, nor what it sends.
    const isFollowed = !["edited-messages", "begun-answers", "quick-task", "sent-messages"].includes(kind);
    // Removals are told even for these kinds: of ["a", "x"] and ["b", null] only "b" goes out.
    const told = isFollowed ? changes : changes.filter(([, value]) => value === null);
    if (told.length > 0) messages.sendToOthers(window, "drafts:changed", kind, told);
  }

  messages.handle("drafts:read-all", (_, kind) => store.readAll(checked(kind)));
  messages.handle("drafts:read", (_, kind, key) => store.read(checked(kind), String(key)));
  messages.handle("drafts:write", async ({ window }, kind, changes, order) => {
    // Awaited only at the end. The store enters the changes before its first wait, so the receipt
    // below means taken in, in this order, and not yet on disk; a refusal by the disk still
    // reaches the caller through the last line.
    const isKept = store.write(checked(kind, changes), changes, { mayBeElsewhere: true });
    window.send("drafts:received", kind, order);
    tellOthers(window, kind, changes);
    await isKept;
  });
  // The page is blocked until the disk is done, because a closing page could not wait for a
  // promise.
  messages.handleSync("drafts:write-sync", ({ window }, kind, changes) => {
    store.writeAtOnce(checked(kind, changes), changes);
    tellOthers(window, kind, changes);
    return true;
  });
  messages.handle("drafts:forget", (_, kind, keys) =>
    store.write(
      checked(kind),
      keys.map((key) => [String(key), null] as const),
    ),
  );
  messages.handle("drafts:wants-earlier", (_, kind) => store.wantsEarlier(checked(kind)));
  messages.handle("drafts:take-earlier", (_, kind, drafts) => store.takeEarlier(checked(kind, drafts), drafts));

  messages.handle("drafts:hold-file", (_, file, bytes) => files.write(...idsOfHeldFile(file), bytes));
  messages.handle("drafts:read-held-file", async (_, file) => (await files.read(...idsOfHeldFile(file))) ?? null);
  messages.handle("drafts:forget-held-file", (_, file) => files.forget(...idsOfHeldFile(file)));
  messages.handle("drafts:forget-held-files", (_, sessionId) => files.forgetSession(sessionId));
}

function idsOfHeldFile(file: HeldFile): [sessionId: string, id: string] {
  // Object() turns undefined or null into an empty object, so a missing file ends in the message
  // below instead of a TypeError.
  const { sessionId, id } = Object(file) as Partial<HeldFile>;
  if (typeof sessionId !== "string" || typeof id !== "string") throw new Error("附件信息不完整，请重新添加");
  return [sessionId, id];
}
