import { agentWorkspacesAtom } from "../agents/workspaces";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { openKeptDrafts } from "../drafts/kept-drafts";
import type { SessionType } from "../tabs/tab-record";
import { isWrittenHere } from "./rescue-drafts";
import { draftsAtoms, sessionListAtoms } from "./session-atoms";

type Change = readonly [sessionId: string, text: string | null];

const keptDrafts = {
  chat: openKeptDrafts<string>("chat", "没有发送的文字"),
  agent: openKeptDrafts<string>("agent", "没有发给 Agent 的文字"),
};

/** Keeps the drafts over restarts and the same in all windows, until their sessions are deleted. */
export function keepDrafts(store: Store, kind: SessionType): () => void {
  const draftsAtom = draftsAtoms[kind];
  const listAtom = sessionListAtoms[kind];
  const kept = keptDrafts[kind];
  let saved = store.get(draftsAtom);
  let listed = store.get(listAtom);

  function changed(changes: readonly Change[]): ReadonlyMap<string, string> {
    const all = [...new Map([...store.get(draftsAtom), ...changes])];
    return new Map(all.filter((each): each is [string, string] => Boolean(each[1])));
  }
  const takeSaved = (changes: readonly Change[]) => store.set(draftsAtom, (saved = changed(changes)));

  function save(): void {
    const drafts = store.get(draftsAtom);
    const changes = [...new Set([...saved.keys(), ...drafts.keys()])]
      .filter((id) => saved.get(id) !== drafts.get(id))
      // An empty text is no draft.
      .map((id): Change => [id, drafts.get(id) || null]);
    saved = drafts;
    if (changes.length > 0) kept.write(changes);
  }

  async function restore(): Promise<void> {
    const stored = [...(await kept.readAll())];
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
    const forgotten = deleted.map(({ id }) => id).filter((id) => !isWrittenHere(store, kind, id));
    if (forgotten.length === 0) return;
    takeSaved(forgotten.map((id) => [id, null]));
    kept.forget(forgotten).catch((error: unknown) => console.error("[草稿] 清理失败:", error));
  }

  const releases = [kept.follow(takeSaved), store.sub(draftsAtom, save), store.sub(listAtom, forgetDeleted)];
  restore().catch((error: unknown) => console.error("[草稿] 读取失败:", error));
  return () => releases.forEach((release) => release());
}
