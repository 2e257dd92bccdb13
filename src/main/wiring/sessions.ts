import type { Presets } from "../agent-setup/presets";
import { createSessions } from "../sessions";
import type { Base } from "./base";
import type { ChatArea } from "./chat";
import type { Services } from "./services";

export type SessionsArea = ReturnType<typeof wireSessions>;

/** Presets lie in workspaces and sessions are bound to presets, so one of the two is asked for only when it is needed. */
export function wireSessions(base: Base, { attachments }: Services, chat: ChatArea, presets: () => Presets) {
  const { layout, desktop, settings, core, catalogChanged } = base;
  const sessions = createSessions({
    layout,
    windows: desktop.messages,
    dialogs: desktop.dialogs,
    attachments,
    presets,
    preferredRuntime: () => settings.get().agentRuntime,
    isOwnedByCore: core.ownsBusinessData,
    countArchivedConversations: chat.conversations.countArchivedConversations,
    readConversation: chat.conversations.getConversationBranchFull,
    tellUnfinished: (text) =>
      void desktop.dialogs.showMessage({ kind: "warning", title: "会话迁移尚未完成", text }).catch(() => {}),
    listUnreadable: () => void recoverLists(),
  });
  async function recoverLists(): Promise<void> {
    await base.recoverList({
      name: "Agent 会话",
      read: sessions.listSessions,
      rebuild: sessions.rebuildSessionList,
      changed: () => catalogChanged("sessions"),
    });
    await base.recoverList({
      name: "工作区",
      read: sessions.listWorkspaces,
      rebuild: sessions.rebuildWorkspaceList,
      changed: () => desktop.messages.sendToAll("agent-workspaces:changed"),
    });
  }
  sessions.registerHandlers(desktop.messages);
  return {
    ...sessions,
    async recover(): Promise<void> {
      await recoverLists();
      await sessions.resumeWork();
    },
  };
}
