/*
 * Builds the tray menu in two steps: sessions are first sorted into running, recent and further
 * ones, then these groups become menu items with the fixed entries below them. Both steps only
 * compute from what they are given, so the menu shows one moment and has to be built again when
 * sessions change.
 */
import type { MenuItem } from "@riziro/desktop";
import type { AgentWorkspace } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";

const MOST_RECENT = 15;
const MOST_VISIBLE = 5;
const LONGEST_TITLE = 32;

interface TraySession {
  session: AgentSessionRecord;
  workspace: AgentWorkspace | undefined;
}

interface TraySessionGroups {
  runningSessions: TraySession[];
  recentSessions: TraySession[];
  moreSessions: TraySession[];
}

export interface TrayActions {
  showMainWindow(): void;
  openAgentSession(sessionId: string, title: string): void;
  createChatSession(): void;
  createAgentSession(): void;
  quit(): void;
}

export function groupTraySessions(
  sessions: readonly AgentSessionRecord[],
  workspaces: readonly AgentWorkspace[],
  hasTurn: (sessionId: string) => boolean,
): TraySessionGroups {
  // Sessions that work for another one are found there.
  const isChild = ({ sourceDelegationId, parentSessionId }: AgentSessionRecord) =>
    Boolean(sourceDelegationId && parentSessionId);
  // A child is not listed itself, so its turn marks the parent as running. Otherwise a parent that
  // waits for its child would look idle, or vanish if archived.
  const waitingParents = new Set(
    sessions.flatMap((one) => (isChild(one) && hasTurn(one.id) ? one.parentSessionId : [])),
  );
  const isRunning = (id: string) => hasTurn(id) || waitingParents.has(id);
  const entries = sessions
    .filter((session) => !isChild(session))
    .filter(({ id, draft, archived }) => !draft && (!archived || isRunning(id)))
    .toSorted((one, other) => other.updatedAt - one.updatedAt)
    .map((session) => ({ session, workspace: workspaces.find(({ id }) => id === session.workspaceId) }));
  // The limit covers idle sessions only: of 20, the newest 5 are visible, the next 10 go to the
  // submenu and 5 are left out. Running ones are all listed.
  const idle = entries.filter(({ session }) => !isRunning(session.id)).slice(0, MOST_RECENT);
  return {
    runningSessions: entries.filter(({ session }) => isRunning(session.id)),
    recentSessions: idle.slice(0, MOST_VISIBLE),
    moreSessions: idle.slice(MOST_VISIBLE),
  };
}

/**
 * The fixed entries hand over the action functions detached from their object, so these must not
 * rely on this.
 */
export function buildTrayMenu(groups: TraySessionGroups, actions: TrayActions): MenuItem[] {
  const { runningSessions, recentSessions, moreSessions } = groups;
  const itemOf = ({ session: { id, title }, workspace }: TraySession): MenuItem => ({
    label: [shortened(title), workspace?.name].filter(Boolean).join(" · "),
    // Opens with the full title; only the label is shortened.
    run: () => actions.openAgentSession(id, title),
  });
  return [
    ...(runningSessions.length > 0 ? [{ label: "运行中" }, ...runningSessions.map(itemOf), "separator" as const] : []),
    ...(recentSessions.length > 0 ? [{ label: "最近" }, ...recentSessions.map(itemOf)] : [{ label: "暂无最近会话" }]),
    ...(moreSessions.length > 0 ? [{ label: "更多", items: moreSessions.map(itemOf) }] : []),
    "separator",
    { label: "新建对话", run: actions.createChatSession },
    { label: "新建 Agent 会话", run: actions.createAgentSession },
    "separator",
    { label: "打开 Riziro", run: actions.showMainWindow },
    "separator",
    { label: "退出 Riziro", run: actions.quit },
  ];
}

function shortened(title: string): string {
  // Spreading splits by code point, so a cut cannot halve a surrogate pair. A title of 32 stays
  // whole, while one of 33 keeps 31 and gains the ellipsis, 32 again.
  const letters = [...title.replaceAll("\n", " ")];
  return letters.length > LONGEST_TITLE ? `${letters.slice(0, LONGEST_TITLE - 1).join("")}…` : letters.join("");
}
