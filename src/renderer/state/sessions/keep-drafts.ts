import { createStore, entries, promisifyRequest } from "idb-keyval";
import { toast } from "../../lib/toast";
import { agentWorkspacesAtom } from "../agents/workspaces";
import { markCore, type Store } from "../core-target/core-target-atoms";
import type { SessionType } from "../tabs/tab-record";
import { isWrittenHere } from "./rescue-drafts";
import { draftsAtoms, sessionListAtoms } from "./session-atoms";

/** An empty text is no draft. */
type Change = readonly [sessionId: string, text: string];

/**
 * Keeps the drafts over restarts and the same in all windows, until their sessions are deleted. They lie in the
 * browser's database, which has a write on disk at once; `localStorage` takes seconds, and a killed browser loses them.
 */
export function keepDrafts(store: Store, kind: SessionType): () => void {
  const draftsAtom = draftsAtoms[kind];
  const listAtom = sessionListAtoms[kind];
  const database = createStore(`${kind}-drafts`, "drafts");
  const windows = new BroadcastChannel(`${kind}-drafts`);
  let saved = store.get(draftsAtom);
  let listed = store.get(listAtom);

  function changed(changes: readonly Change[]): ReadonlyMap<string, string> {
    return new Map([...new Map([...store.get(draftsAtom), ...changes])].filter(([, text]) => text !== ""));
  }
  const takeSaved = (changes: readonly Change[]) => store.set(draftsAtom, (saved = changed(changes)));

  function save(): void {
    const drafts = store.get(draftsAtom);
    const changes = [...new Set([...saved.keys(), ...drafts.keys()])]
      .filter((id) => saved.get(id) !== drafts.get(id))
      .map((id): Change => [id, drafts.get(id) ?? ""]);
    saved = drafts;
    if (changes.length === 0) return;
    windows.postMessage(changes);
    write(changes);
  }

  function write(changes: readonly Change[]): void {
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
      toast.error("草稿没能保存，退出后会丢失", { id: "drafts" });
    });
  }

  async function restore(): Promise<void> {
    const stored = (await entries<string, unknown>(database)).filter(
      (each): each is [string, string] => typeof each[1] === "string",
    );
    const written = store.get(draftsAtom);
    takeSaved(stored.filter(([id]) => !written.has(id)));
    // Somebody was quicker than the disk: both texts stay.
    const both = stored.filter(([id, text]) => written.has(id) && !written.get(id)!.startsWith(text));
    store.set(draftsAtom, changed(both.map(([id, text]) => [id, `${text}\n\n${written.get(id)}`])));
  }

  let isSameCore = markCore(store);
  function forgetDeleted(): void {
    const sessions = store.get(listAtom);
    const ids = new Set(sessions.map(({ id }) => id));
    const workspaceIds = new Set(store.get(agentWorkspacesAtom).map(({ id }) => id));
    // With another Core the list is another, and nothing has been deleted. Nor has what left with its project: it comes
    // back when the folder is opened again.
    const deleted = isSameCore()
      ? listed.filter(({ id, workspaceId }) => !ids.has(id) && (!workspaceId || workspaceIds.has(workspaceId)))
      : [];
    listed = sessions;
    isSameCore = markCore(store);
    const forgotten = deleted.flatMap(({ id }): Change[] => (isWrittenHere(store, kind, id) ? [] : [[id, ""]]));
    if (forgotten.length === 0) return;
    // Other windows hear of the deletion themselves, and somebody may be writing there.
    takeSaved(forgotten);
    write(forgotten);
  }

  windows.onmessage = ({ data }: MessageEvent<Change[]>) => takeSaved(data);
  const releases = [store.sub(draftsAtom, save), store.sub(listAtom, forgetDeleted)];
  restore().catch((error: unknown) => console.error("[草稿] 读取失败:", error));
  return () => {
    releases.forEach((release) => release());
    windows.close();
  };
}
