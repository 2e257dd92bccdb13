import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createConversationStore } from "@riziro/session-store/conversations";
import { layoutOf } from "@riziro/session-store/root";
import type { SavedTabState } from "@riziro/shared/settings";

export interface StoredConversation {
  title: string;
  /** Question and answer in turn. */
  messages?: readonly string[];
}

/** A home folder in which these conversations were held, and are open in tabs. */
export function homeWithOpenConversations(conversations: readonly StoredConversation[], settings = {}): string {
  const home = mkdtempSync(path.join(tmpdir(), "riziro-home-"));
  const layout = layoutOf(path.join(home, ".riziro"));
  mkdirSync(layout.configDir);
  const store = createConversationStore({
    ...layout,
    deleteConversationAttachments: () => {},
    deleteAttachment: () => {},
  });
  const tabs = conversations.map(({ title, messages = [] }) => {
    const { id } = store.createConversation(title);
    for (const [index, content] of messages.entries()) {
      store.appendBranchTail(id, { role: index % 2 === 0 ? "user" : "assistant", content });
    }
    return { id, type: "chat", sessionId: id, title };
  });
  const tabState: SavedTabState = { tabs, activeTabId: tabs[0]?.id ?? null };
  writeFileSync(layout.settingsPath, JSON.stringify({ ...settings, tabState }));
  return home;
}
