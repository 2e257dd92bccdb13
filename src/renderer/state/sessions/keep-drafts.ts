import { createStore, entries, promisifyRequest } from "idb-keyval";
import { toast } from "sonner";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { chatDraftsAtom, conversationsAtom } from "./session-atoms";

/** An empty text is no draft. */
type Change = readonly [conversationId: string, text: string];

/**
 * Keeps the drafts over restarts and the same in all windows, until their conversations are deleted. They lie in the
 * browser's database, which has a write on disk at once; `localStorage` takes seconds, and a killed browser loses them.
 */
export function keepDrafts(store: Store): () => void {
  const database = createStore("chat-drafts", "drafts");
  const windows = new BroadcastChannel("chat-drafts");
  let saved = store.get(chatDraftsAtom);
  let listed = store.get(conversationsAtom);

  function changed(changes: readonly Change[]): ReadonlyMap<string, string> {
    return new Map([...new Map([...store.get(chatDraftsAtom), ...changes])].filter(([, text]) => text !== ""));
  }
  const takeSaved = (changes: readonly Change[]) => store.set(chatDraftsAtom, (saved = changed(changes)));

  function save(): void {
    const drafts = store.get(chatDraftsAtom);
    const changes = [...new Set([...saved.keys(), ...drafts.keys()])]
      .filter((id) => saved.get(id) !== drafts.get(id))
      .map((id): Change => [id, drafts.get(id) ?? ""]);
    saved = drafts;
    if (changes.length === 0) return;
    windows.postMessage(changes);
    database("readwrite", (table) => {
      for (const [id, text] of changes) {
        if (text) table.put(text, id);
        else table.delete(id);
      }
      // Without this it would wait for the page, which may be closing.
      table.transaction.commit();
      return promisifyRequest(table.transaction);
    }).catch((error: unknown) => {
      console.error("[草稿] 保存失败:", error);
      toast.error("草稿没能保存，退出后会丢失", { id: "chat-drafts" });
    });
  }

  async function restore(): Promise<void> {
    const stored = (await entries<string, unknown>(database)).filter(
      (each): each is [string, string] => typeof each[1] === "string",
    );
    const written = store.get(chatDraftsAtom);
    takeSaved(stored.filter(([id]) => !written.has(id)));
    // Somebody was quicker than the disk: both texts stay.
    const both = stored.filter(([id, text]) => written.has(id) && !written.get(id)!.startsWith(text));
    store.set(chatDraftsAtom, changed(both.map(([id, text]) => [id, `${text}\n\n${written.get(id)}`])));
  }

  let isSameCore = markCore(store);
  function forgetDeleted(): void {
    const conversations = store.get(conversationsAtom);
    const ids = new Set(conversations.map(({ id }) => id));
    // With another Core the list is another, and nothing has been deleted.
    const deleted = isSameCore() ? listed.filter(({ id }) => !ids.has(id)) : [];
    listed = conversations;
    isSameCore = markCore(store);
    if (deleted.length > 0) store.set(chatDraftsAtom, changed(deleted.map(({ id }) => [id, ""])));
  }

  windows.onmessage = ({ data }: MessageEvent<Change[]>) => takeSaved(data);
  const releases = [store.sub(chatDraftsAtom, save), store.sub(conversationsAtom, forgetDeleted)];
  restore().catch((error: unknown) => console.error("[草稿] 读取失败:", error));
  return () => {
    releases.forEach((release) => release());
    windows.close();
  };
}
