/**
 * Earlier versions kept drafts in the browser's own stores. The host takes them over once, for a damaged database goes on
 * bringing back what was deleted from it.
 */
import type { DraftChange, DraftKind } from "@riziro/shared/messages";
import { createStore, entries } from "idb-keyval";
import { desktopAPI } from "../../lib/desktop-api";

/**
 * The emptying functions below clear their source only after this has resolved, so a rejection
 * leaves the old drafts where they were.
 */
type Take = (found: readonly DraftChange[]) => Promise<unknown>;

/**
 * Kinds without an earlier store still call `take` with an empty list, so that the host gets its
 * `takeEarlierDrafts` call for them too.
 */
const sources: Record<DraftKind, (take: Take) => Promise<void>> = {
  chat: (take) => emptyDatabase("chat-drafts", "drafts", take),
  agent: (take) => emptyDatabase("agent-drafts", "drafts", take),
  "waiting-messages": (take) => emptyDatabase("agent-queues", "queues", take),
  "edited-files": (take) => emptyDatabase("preview-drafts", "drafts", take),
  "edited-messages": async (take) => void (await take([])),
  "sent-messages": async (take) => void (await take([])),
  "begun-answers": async (take) => void (await take([])),
  "quick-task": async (take) => void (await take([])),
  attachments: (take) => emptyLocalStorage("riziro-draft-attachments:", take),
};

/**
 * Never rejects: a failure is logged, and the caller gets what the host had accepted by then, or
 * nothing.
 */
export async function readEarlierDrafts(kind: DraftKind): Promise<readonly DraftChange[]> {
  let drafts: readonly DraftChange[] = [];
  try {
    if (!(await desktopAPI.wantsEarlierDrafts(kind))) return [];
    await sources[kind](async (found) => {
      await desktopAPI.takeEarlierDrafts(kind, found);
      // Set only once the host has them; if the clearing afterwards fails, they are still
      // returned.
      drafts = found;
    });
  } catch (error) {
    console.error("[草稿] 没能接管浏览器里的草稿:", error);
  }
  return drafts;
}

export async function emptyDatabase(name: string, table: string, take: Take): Promise<void> {
  // Opening a database that does not exist would create it, so its name is looked up first.
  const isThere = (await indexedDB.databases()).some((database) => database.name === name);
  if (!isThere) return void (await take([]));
  const database = createStore(name, table);
  await take(await entries<string, unknown>(database));
  // An open connection would hold up the deletion.
  await database("readonly", ({ transaction }) => transaction.db.close());
  indexedDB.deleteDatabase(name);
}

async function emptyLocalStorage(prefix: string, take: Take): Promise<void> {
  const keys = Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  // An entry that cannot be parsed throws before `take` is called, and nothing is removed. With
  // the prefix cut off, "riziro-draft-attachments:x" arrives as "x".
  await take(keys.map((key) => [key.slice(prefix.length), JSON.parse(localStorage.getItem(key)!) as unknown]));
  for (const key of keys) localStorage.removeItem(key);
}
