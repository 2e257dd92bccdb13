/**
 * A run that has ended unseen leaves its session unread. The one mark of that is the stored one, so every window shows
 * the same, also after a restart.
 */
import type { RunCompletion } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { appSettingsAtom } from "../settings/app-settings";
import { currentSessionIdAtom } from "../tabs/tab-atoms";
import { isMainWindowAtom } from "../window/window-atoms";
import { agentListStatusAtom, agentSessionsAtom, agentSessionsByIdAtom, showAgentSession } from "./session-list";
import { workingSessionsAtom } from "./session-state";

export async function setUnread(store: Store, sessionId: string, isUnread: boolean): Promise<void> {
  const session = store.get(agentSessionsByIdAtom).get(sessionId);
  if (!session || Boolean(session.completedButUnconfirmed) === isUnread) return;
  const change = isUnread ? desktopAPI.setAgentCompletionState : desktopAPI.clearAgentCompletionState;
  showAgentSession(store, await change(sessionId));
}

const logFailure = (error: unknown) => console.error("[未读] 状态没能保存:", error);

/** Looking at a session reads it, unless the person has chosen to confirm that by hand. */
const isReadByLooking = (store: Store, sessionId: string) =>
  !store.get(appSettingsAtom).manualReadConfirmEnabled &&
  store.get(currentSessionIdAtom) === sessionId &&
  document.hasFocus();

export function markEnded(store: Store, { sessionId, stoppedByUser }: RunCompletion): void {
  setUnread(store, sessionId, !stoppedByUser && !isReadByLooking(store, sessionId)).catch(logFailure);
}

export function followReading(store: Store): () => void {
  function look(): void {
    const sessionId = store.get(currentSessionIdAtom);
    if (sessionId && isReadByLooking(store, sessionId)) setUnread(store, sessionId, false).catch(logFailure);
  }
  window.addEventListener("focus", look);
  const releases = [
    () => window.removeEventListener("focus", look),
    store.sub(currentSessionIdAtom, look),
    store.sub(agentListStatusAtom, look),
  ];
  return () => releases.forEach((release) => release());
}

/** The host adds up the windows' counts. All of them know the unread sessions, so only the main one counts those. */
const badgeCountAtom = atom((get) => {
  if (!get(appSettingsAtom).notificationsEnabled) return 0;
  const working = get(workingSessionsAtom);
  const unread = get(agentSessionsAtom).filter(
    ({ id, archived, completedButUnconfirmed }) => completedButUnconfirmed && !archived && !working.has(id),
  );
  const waiting = [...working.values()].filter((status) => status === "blocked");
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
