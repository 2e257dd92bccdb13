import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createLineLog } from "@riziro/storage/files";
import { layoutOf } from "@riziro/storage/root";
import type { ConversationMessage, ConversationMeta } from "@riziro/shared/conversations";
import type { SavedTabState } from "@riziro/shared/settings";

export interface StoredConversation {
  title: string;
  /** Question and answer in turn. */
  messages?: readonly string[];
  hasTab?: boolean;
  meta?: Pick<ConversationMeta, "pinned" | "archived">;
  hoursAgo?: number;
}

/**
 * A home folder in which these conversations were held, and are open in tabs unless they say otherwise. They are written
 * in one piece: the store would wait for the disk after each of thousands.
 */
export function homeWithOpenConversations(conversations: readonly StoredConversation[], settings = {}): string {
  const home = mkdtempSync(path.join(tmpdir(), "riziro-home-"));
  const layout = layoutOf(path.join(home, ".riziro"));
  mkdirSync(layout.configDir);
  // Each has a time of its own, or their order in the list would hang on the speed of the disk.
  const beginning = Date.now() - conversations.length;
  const records = conversations.map(({ title, messages = [], meta, hoursAgo = 0 }, index): ConversationMeta => {
    const id = randomUUID();
    const usedAt = beginning + index - hoursAgo * 3_600_000;
    const activeBranch = writeBranch(path.join(layout.conversationsDir, `${id}.jsonl`), messages, usedAt);
    return { id, title, createdAt: usedAt, updatedAt: usedAt, ...(activeBranch && { activeBranch }), ...meta };
  });
  if (records.length > 0)
    writeFileSync(layout.conversationsIndexPath, JSON.stringify({ version: 1, conversations: records }));
  const tabs = records.flatMap(({ id, title }, index) =>
    conversations[index]!.hasTab === false ? [] : [{ id, type: "chat", sessionId: id, title }],
  );
  const tabState: SavedTabState = { tabs, activeTabId: tabs[0]?.id ?? null };
  writeFileSync(layout.settingsPath, JSON.stringify({ ...settings, tabState }));
  return home;
}

function writeBranch(logFile: string, texts: readonly string[], usedAt: number): ConversationMeta["activeBranch"] {
  const ids = texts.map(() => randomUUID());
  const messages = texts.map((content, index): ConversationMessage => ({
    id: ids[index]!,
    parentId: ids[index - 1] ?? null,
    role: index % 2 === 0 ? "user" : "assistant",
    createdAt: usedAt - texts.length + index,
    content,
  }));
  const tail = ids.at(-1);
  if (!tail) return undefined;
  createLineLog(logFile).append(messages.map((message) => JSON.stringify(message)));
  return { tail, length: ids.length };
}
