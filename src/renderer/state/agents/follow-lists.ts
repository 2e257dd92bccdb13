/*
 * Reads the workspaces and agent sessions from the host that serves the window, lays pushed
 * changes over them and swaps them when the window goes to another Core. Whatever a full read
 * brings is weighed against the records already held, so that a slow answer cannot undo a newer
 * push. From the lists, store subscriptions lead on to the tabs, from the active tab to the chosen
 * workspace, and from that choice to the settings. The list status gates this: tabs follow only
 * lists that are "ready".
 */
import type { AgentStreamPayload, AgentWorkspace } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { followHost } from "../../lib/follow-host";
import { toast } from "../../lib/toast";
import { coreKey, isCoreReady, isSameCore } from "../core-target/core-rules";
import { coreTargetStateAtom, markCore, type Store } from "../core-target/core-target-atoms";
import { followListInTabs } from "../sessions/close-tabs-of";
import { sessionRefreshTriggerAtom, sessionRestoreStatusAtom } from "../sessions/session-atoms";
import { appSettingsAtom, updateAppSettingsAtom } from "../settings/app-settings";
import { currentSessionIdAtom } from "../tabs/tab-atoms";
import { isMainWindowAtom } from "../window/window-atoms";
import {
  agentListStatusAtom,
  agentSessionsAtom,
  agentSessionsByIdAtom,
  forgetWaitingSessions,
  hideSession,
  showSessionsTogether,
  showWaitingSessions,
} from "./session-list";
import { agentWorkspacesAtom, chosenWorkspaceIdAtom } from "./workspaces";

/**
 * Undefined while the current session is not in the list. It changes again once the record
 * arrives, which is why followActiveTab listens to it as well as to the current session id.
 */
const activeWorkspaceIdAtom = atom(
  (get) => get(agentSessionsByIdAtom).get(get(currentSessionIdAtom) ?? "")?.workspaceId,
);

/** Keeps workspaces and agent sessions as the host has them, and their tabs with them. */
export function followAgentLists(store: Store): () => void {
  let served = store.get(coreTargetStateAtom);
  // Undefined while the Core is not ready. followCore sees that and starts the reading later, even
  // if the Core is still the same one.
  let endReading = readLists(store);
  showLastKnown(store);
  /** What each owner had when the window went to another one: it shows at once when the window comes back. */
  const left = new Map<string, { sessions: readonly AgentSessionRecord[]; workspaces: readonly AgentWorkspace[] }>();

  function followCore(): void {
    const next = store.get(coreTargetStateAtom);
    if (isSameCore(served, next) && endReading) return;
    endReading?.();
    forgetWaitingSessions();
    // The lists of a Core stay on the screen until it is back.
    if (coreKey(served) !== coreKey(next)) {
      const lists = { sessions: store.get(agentSessionsAtom), workspaces: store.get(agentWorkspacesAtom) };
      // Lists that were never confirmed by a full read are not kept, so an interrupted load cannot
      // replace what was remembered earlier for this Core.
      if (store.get(agentListStatusAtom) === "ready") left.set(coreKey(served), lists);
      // This must come before the lists change: with the status still "ready", followInTabs would
      // hold the open tabs against the next Core's list, which may be empty.
      store.set(agentListStatusAtom, "loading");
      const known = left.get(coreKey(next));
      store.set(agentSessionsAtom, known?.sessions ?? []);
      store.set(agentWorkspacesAtom, known?.workspaces ?? []);
      if (!known) showLastKnown(store);
    }
    served = next;
    endReading = readLists(store);
  }
  function followInTabs(): void {
    // During a first load the new sessions arrive under "loading" and do nothing here; the change
    // to "ready" then runs this with the full list. On a reload the change of the sessions
    // themselves does it.
    if (store.get(agentListStatusAtom) === "ready") followListInTabs(store, "agent", store.get(agentSessionsAtom));
  }
  function followActiveTab(): void {
    const workspaceId = store.get(activeWorkspaceIdAtom);
    if (workspaceId) store.set(chosenWorkspaceIdAtom, workspaceId);
  }
  function keepChoice(): void {
    const agentWorkspaceId = store.get(chosenWorkspaceIdAtom);
    // A choice made in another window or on another Core applies there but is not written to the
    // settings.
    const isOurs = store.get(isMainWindowAtom) && store.get(coreTargetStateAtom).currentId === "local";
    if (!isOurs || !agentWorkspaceId || agentWorkspaceId === store.get(appSettingsAtom).agentWorkspaceId) return;
    void store.set(updateAppSettingsAtom, { agentWorkspaceId });
  }

  const releases = [
    desktopAPI.onAgentStreamEvent(({ payload }) => applyChange(store, payload)),
    forgetWaitingSessions,
    store.sub(coreTargetStateAtom, followCore),
    store.sub(agentSessionsAtom, followInTabs),
    store.sub(agentListStatusAtom, followInTabs),
    store.sub(sessionRestoreStatusAtom, followInTabs),
    store.sub(currentSessionIdAtom, followActiveTab),
    store.sub(activeWorkspaceIdAtom, followActiveTab),
    store.sub(chosenWorkspaceIdAtom, keepChoice),
  ];
  // endReading is looked up at the time of release, because followCore may have replaced it since,
  // or left it undefined.
  return () => [...releases, endReading].forEach((release) => release?.());
}

/** Until whoever serves the window has answered. */
function showLastKnown(store: Store): void {
  const isSameCore = markCore(store);
  desktopAPI.getCoreCatalogCache().then(
    (known) => {
      // The cache may answer after a switch of Core or after the real lists, and must overwrite
      // neither.
      if (!known || !isSameCore() || store.get(agentListStatusAtom) === "ready") return;
      store.set(agentWorkspacesAtom, known.workspaces ?? []);
      store.set(agentSessionsAtom, known.sessions ?? []);
    },
    () => {}, // The lists themselves are on their way.
  );
}

function readLists(store: Store): (() => void) | undefined {
  if (!isCoreReady(store.get(coreTargetStateAtom))) return undefined;
  return followHost({
    name: "Agent 会话",
    // The sessions come last, and so are newer than every change that was pushed before them.
    load: async () => ({
      workspaces: await desktopAPI.listAgentWorkspaces(),
      sessions: await desktopAPI.listAgentSessions(true),
    }),
    subscribe(_, reload) {
      const releases = [desktopAPI.onAgentWorkspacesChanged(reload), store.sub(sessionRefreshTriggerAtom, reload)];
      return () => releases.forEach((release) => release());
    },
    take({ workspaces, sessions }) {
      // Changes still held back are shown first, so that the records read on the next line include
      // them in the comparison.
      showWaitingSessions(store);
      const held = store.get(agentSessionsByIdAtom);
      // Held revision 5 against a read 4 gives a lead of 1 and keeps the held record; against a
      // read 6 the lead is -1 and the read one wins. A missing revision counts as 0. Held sessions
      // that the answer lacks drop out, since only the answer is mapped.
      const newer = (session: AgentSessionRecord) => {
        const known = held.get(session.id);
        const lead = (known?.revision ?? 0) - (session.revision ?? 0);
        // Housekeeping raises no revision.
        return known && (lead > 0 || (lead === 0 && tidied(known) === tidied(session))) ? known : session;
      };
      store.set(agentWorkspacesAtom, workspaces);
      store.set(agentSessionsAtom, sessions.map(newer));
      store.set(agentListStatusAtom, "ready");
    },
    failed(error) {
      console.error("[Agent 会话] 加载失败:", error);
      // A failed reload leaves lists that were already "ready" in use; only a load without such
      // lists ends in "error".
      store.set(agentListStatusAtom, (status) => (status === "ready" ? status : "error"));
    },
  });
}

/**
 * Makes a string to compare two records of equal revision: an archived session with two
 * directories and no files gives "true,,2,0". A missing archived flag equals false.
 */
const tidied = ({ archived, emptiedAt, attachedDirectories, attachedFiles }: AgentSessionRecord) =>
  [Boolean(archived), emptiedAt, attachedDirectories?.length ?? 0, attachedFiles?.length ?? 0].join();

/**
 * Other kinds of payload pass by here; followRuns listens to the same events for them.
 */
function applyChange(store: Store, payload: AgentStreamPayload): void {
  if (payload.kind === "session_projection") {
    if (payload.operation === "upsert") showSessionsTogether(store, payload.session);
    else hideSession(store, payload.sessionId);
  } else if (payload.kind === "session_deletion") {
    tellOfDeletion(payload);
  }
}

/** The host removes a session's files in the background. Only a failure of that is worth a word. */
function tellOfDeletion(deletion: Extract<AgentStreamPayload, { kind: "session_deletion" }>): void {
  // One id for each request lets a later "completed" take away the notice that "failed" had left
  // standing.
  const id = `deletion:${deletion.requestId}`;
  if (deletion.status === "completed") toast.dismiss(id);
  if (deletion.status !== "failed") return;
  const retry = () =>
    desktopAPI
      .deleteAgentSession(deletion.sessionId)
      .catch((error: unknown) => toast.error("删除未确认", { description: failureText(error) }));
  toast.error(deletion.title ? `“${deletion.title}”未能删除` : "会话未能删除", {
    id,
    description: deletion.error ?? "保留了未清理的数据，请处理原因后重试。",
    duration: Infinity,
    action: { label: "重试删除", onClick: () => void retry() },
  });
}
