import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createConversationStore } from "@riziro/session-store/conversations";
import { createLineLog } from "@riziro/session-store/files";
import { layoutOf } from "@riziro/session-store/root";
import type { ConversationMeta } from "@riziro/shared/messages";
import type { SavedTabState } from "@riziro/shared/settings";

export interface StoredConversation {
  title: string;
  /** Question and answer in turn. */
  messages?: readonly string[];
  hasTab?: boolean;
  meta?: Pick<ConversationMeta, "pinned" | "archived">;
  hoursAgo?: number;
}

/** A home folder in which these conversations were held, and are open in tabs unless they say otherwise. */
export function homeWithOpenConversations(conversations: readonly StoredConversation[], settings = {}): string {
  const home = mkdtempSync(path.join(tmpdir(), "riziro-home-"));
  const layout = layoutOf(path.join(home, ".riziro"));
  mkdirSync(layout.configDir);
  const store = createConversationStore({
    ...layout,
    deleteConversationAttachments: () => {},
    deleteAttachment: () => {},
  });
  const times = new Map<string, number>();
  const beginning = Date.now() - conversations.length;
  const tabs = conversations.flatMap(({ title, messages = [], hasTab = true, meta, hoursAgo = 0 }, index) => {
    const { id } = store.createConversation(title);
    if (messages.length > 0)
      store.setActivePath(id, writeBranch(path.join(layout.conversationsDir, `${id}.jsonl`), messages));
    if (meta) store.updateConversationMeta(id, meta);
    // Each has a time of its own, or their order in the list would hang on the speed of the disk.
    times.set(id, beginning + index - hoursAgo * 3_600_000);
    return hasTab ? [{ id, type: "chat", sessionId: id, title }] : [];
  });
  if (times.size > 0) setTimes(path.join(layout.configDir, "conversations.json"), times);
  const tabState: SavedTabState = { tabs, activeTabId: tabs[0]?.id ?? null };
  writeFileSync(layout.settingsPath, JSON.stringify({ ...settings, tabState }));
  return home;
}

/** In one piece: the store would wait for the disk after each of thousands. Answers the ids. */
function writeBranch(logFile: string, texts: readonly string[]): string[] {
  const ids = texts.map(() => randomUUID());
  const messages = texts.map((content, index) => {
    const role = index % 2 === 0 ? "user" : "assistant";
    return {
      id: ids[index],
      parentId: ids[index - 1] ?? null,
      role,
      createdAt: Date.now() - texts.length + index,
      content,
    };
  });
  createLineLog(logFile).append(messages.map((message) => JSON.stringify(message)));
  return ids;
}

/** The store lets nobody choose the time of a change. */
function setTimes(indexFile: string, times: ReadonlyMap<string, number>): void {
  const index = JSON.parse(readFileSync(indexFile, "utf8")) as { conversations: ConversationMeta[] };
  for (const each of index.conversations) each.updatedAt = times.get(each.id) ?? each.updatedAt;
  writeFileSync(indexFile, JSON.stringify(index));
}
