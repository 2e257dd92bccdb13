/*
 * Builds the session store from the areas it is given and returns its methods, with what the
 * program calls after wiring. Sessions exist before the presets they read, so connectPresets fills
 * that slot later. One recovery of both lists runs at start and again when the store calls
 * listUnreadable.
 */
import { createLate } from "@riziro/storage/work";
import type { Presets } from "../agents/agent-setup/presets";
import type { SessionOwner } from "../agents/runs";
import { createSessionLocks } from "../workplace/session-locks";
import { createSessions } from "../workplace/sessions";
import { QUIT_FLUSH_BUDGET_MS } from "../application/shell/quit/quit-passes";
import type { With } from "./areas";

export function wireSessions(areas: With<"services" | "chat">) {
  const { services, chat, layout, desktop, settings, catalogChanged } = areas;
  // The store gets presets.get as a function, so presets are looked up at use and not while it is
  // being created.
  const presets = createLate<Presets>("sessions, presets");
  const locks = createSessionLocks<SessionOwner>();
  const sessions = createSessions({
    layout,
    locks,
    windows: desktop.messages,
    dialogs: desktop.dialogs,
    attachments: services.attachments,
    presets: presets.get,
    preferredRuntime: () => settings.get().agentRuntime,
    readConversation: chat.readForModel,
    tellUnfinished: (text) =>
      void desktop.dialogs.showMessage({ kind: "warning", title: "会话迁移尚未完成", text }).catch(() => {}),
    listUnreadable: () => void recoverLists(),
  });
  // One after the other: the workspaces' list is begun when the sessions' list is through.
  async function recoverLists(): Promise<void> {
    await areas.recoverList({
      name: "Agent 会话",
      path: layout.agentSessionsIndexPath,
      read: sessions.listSessions,
      rebuild: sessions.rebuildSessionList,
      // Goal answers are named too, since windows may still show them from the former list.
      changed() {
        catalogChanged("sessions");
        desktop.messages.sendToAll("window:answers-outdated", ["agent:goal-list", "agent:goal-overview"]);
      },
    });
    await areas.recoverList({
      name: "工作区",
      path: layout.agentWorkspacesIndexPath,
      read: sessions.listWorkspaces,
      rebuild: sessions.rebuildWorkspaceList,
      changed: () => desktop.messages.sendToAll("agent-workspaces:changed"),
    });
  }
  areas.unsaved.push({ list: sessions.listUnsaved, save: () => sessions.flush(QUIT_FLUSH_BUDGET_MS) });
  services.connectSessions(sessions);
  sessions.registerHandlers(desktop.messages);
  return {
    ...sessions,
    locks,
    /** Presets lie in workspaces, and each session is bound to one. */
    connectPresets: presets.connect,
    // Lists come first; if recovering them fails, no work is resumed.
    async recover(): Promise<void> {
      await recoverLists();
      await sessions.resumeWork();
    },
  };
}
