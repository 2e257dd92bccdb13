import type { DraftChange, DraftKind } from "@riziro/shared/messages";
import { createStore, entries } from "idb-keyval";
import { desktopAPI } from "../../lib/desktop-api";

const databases: Record<DraftKind, readonly [name: string, table: string]> = {
  chat: ["chat-drafts", "drafts"],
  agent: ["agent-drafts", "drafts"],
  "waiting-messages": ["agent-queues", "queues"],
  "edited-files": ["preview-drafts", "drafts"],
};

/**
 * Earlier versions kept drafts in the browser's database. The host takes them over once, for a damaged database goes
 * on bringing back what was deleted from it.
 */
export async function readEarlierDrafts(kind: DraftKind): Promise<readonly DraftChange[]> {
  const [name, table] = databases[kind];
  try {
    if (!(await desktopAPI.wantsEarlierDrafts(kind))) return [];
    const isThere = (await indexedDB.databases()).some((database) => database.name === name);
    const database = isThere ? createStore(name, table) : undefined;
    const drafts = database ? await entries<string, unknown>(database) : [];
    await desktopAPI.takeEarlierDrafts(kind, drafts);
    await database?.("readonly", ({ transaction }) => transaction.db.close());
    if (isThere) indexedDB.deleteDatabase(name);
    return drafts;
  } catch (error) {
    console.error("[草稿] 没能接管浏览器里的草稿:", error);
    return [];
  }
}
