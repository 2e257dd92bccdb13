/**
 * The host marks a session as unread when its run ends. That stored mark is the only one, so every window shows the
 * same, also after a restart.
 */
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { appSettingsAtom } from "../settings/app-settings";
import { seenSessionIdAtom } from "../tabs/work-surfaces";
import { isMainWindowAtom } from "../window/window-atoms";
import {
  agentListStatusAtom,
  agentSessionsAtom,
  agentSessionsByIdAtom,
  showAgentSession,
  showWaitingSessions,
} from "./session-list";
import { agentStateOf, workingSessionsAtom } from "./session-state";

export async function setUnread(store: Store, sessionId: string, isUnread: boolean): Promise<void> {
  showWaitingSessions(store);
  const session = store.get(agentSessionsByIdAtom).get(sessionId);
  if (!session || Boolean(session.completedButUnconfirmed) === isUnread) return;
  const change = isUnread ? desktopAPI.setAgentCompletionState : desktopAPI.clearAgentCompletionState;
  showAgentSession(store, await change(sessionId));
}

const isManualAtom = atom((get) => get(appSettingsAtom).manualReadConfirmEnabled);

/** Looking at a session or closing its tab reads it, unless the person has chosen to confirm that by hand. */
export function readInPassing(store: Store, sessionId: string): void {
  if (store.get(isManualAtom)) return;
  setUnread(store, sessionId, false).catch((error: unknown) => console.error("[确认已读] 清除未读失败:", error));
}

export function readByLooking(store: Store): void {
  const sessionId = store.get(seenSessionIdAtom);
  if (sessionId && document.hasFocus()) readInPassing(store, sessionId);
}

export function followReading(store: Store): () => void {
  const look = () => readByLooking(store);
  window.addEventListener("focus", look);
  const releases = [
    () => window.removeEventListener("focus", look),
    store.sub(seenSessionIdAtom, look),
    store.sub(agentListStatusAtom, look),
    store.sub(isManualAtom, look),
  ];
  return () => releases.forEach((release) => release());
}

/**
 * The host adds up the windows' counts. Each counts the requests that it shows; all of them know the unread sessions, so
 * only the main one counts those.
 */
const badgeCountAtom = atom((get) => {
  if (!get(appSettingsAtom).notificationsEnabled) return 0;
  const working = get(workingSessionsAtom);
  const unread = get(agentSessionsAtom).filter(
    ({ id, archived, completedButUnconfirmed }) => completedButUnconfirmed && !archived && !working.has(id),
  );
  const waiting = [...working.keys()].filter((id) => get(agentStateOf(id).requests).length > 0);
  return waiting.length + (get(isMainWindowAtom) ? unread.length : 0);
});

export function syncBadge(store: Store): () => void {
  const show = () =>
    void desktopAPI
      .setDockBadgeCount(store.get(badgeCountAtom))
      .catch((error: unknown) => console.error("[Dock 角标] 同步失败:", error));
  show();
  return store.sub(badgeCountAtom, show);
}
