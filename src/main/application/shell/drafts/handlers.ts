import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { DraftChange, DraftKind } from "@riziro/shared/messages";
import type { DraftStore } from "./draft-store";
import type { HeldFiles } from "./held-files";

const kinds: readonly DraftKind[] = ["chat", "agent", "attachments", "waiting-messages", "edited-files"];

export function registerDraftHandlers(messages: PageMessages, store: DraftStore, files: HeldFiles): void {
  function checked(kind: DraftKind, changes: readonly DraftChange[] = []): DraftKind {
    if (!kinds.includes(kind)) throw new Error("没有这种草稿");
    if (!changes.every(([key]) => typeof key === "string")) throw new Error("草稿不完整");
    return kind;
  }

  function tellOthers(window: DesktopWindow, kind: DraftKind, changes: readonly DraftChange[]): void {
    // Nobody follows what another window types into a file, and it may be long.
    const told = kind === "edited-files" ? changes.filter(([, value]) => value === null) : changes;
    if (told.length > 0) messages.sendToOthers(window, "drafts:changed", kind, told);
  }

  messages.handle("drafts:read-all", (_, kind) => store.readAll(checked(kind)));
  messages.handle("drafts:read", (_, kind, key) => store.read(checked(kind), String(key)));
  messages.handle("drafts:write", async ({ window }, kind, changes, order) => {
    const isKept = store.write(checked(kind, changes), changes);
    window.send("drafts:received", kind, order);
    tellOthers(window, kind, changes);
    await isKept;
  });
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
  messages.handle("drafts:exchange", async ({ window }, kind, key, before, after) => {
    if (!(await store.exchange(checked(kind), String(key), before, after))) return false;
    tellOthers(window, kind, [[key, after]]);
    return true;
  });
  messages.handle("drafts:wants-earlier", (_, kind) => store.wantsEarlier(checked(kind)));
  messages.handle("drafts:take-earlier", (_, kind, drafts) => store.takeEarlier(checked(kind, drafts), drafts));

  messages.handle("drafts:hold-file", (_, { sessionId, id }, bytes) => files.write(sessionId, id, bytes));
  messages.handle("drafts:read-held-file", async (_, { sessionId, id }) => (await files.read(sessionId, id)) ?? null);
  messages.handle("drafts:forget-held-file", (_, { sessionId, id }) => files.forget(sessionId, id));
  messages.handle("drafts:forget-held-files", (_, sessionId) => files.forgetSession(sessionId));
}
