import { createGoals } from "../goals";
import type { Runs } from "../runs";
import type { AgentSetupArea } from "./agent-setup";
import type { Base } from "./base";
import type { DelegationArea } from "./delegation";
import type { PlanningArea } from "./planning";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";

interface AreasBelow {
  shell: ShellArea;
  sessions: SessionsArea;
  agentSetup: AgentSetupArea;
  planning: PlanningArea;
  delegation: DelegationArea;
  runs(): Runs;
}

export type GoalsArea = ReturnType<typeof wireGoals>;

export function wireGoals(base: Base, { shell, sessions, agentSetup, planning, delegation, runs }: AreasBelow) {
  const { layout, core, desktop, settings } = base;
  const { store, changed } = planning;
  function andTell<Arguments extends unknown[], Answer>(write: (...args: Arguments) => Answer) {
    return (...args: Arguments): Answer => {
      const answer = write(...args);
      if (answer) changed("todos");
      return answer;
    };
  }
  const goals = createGoals({
    path: layout.goalsPath,
    isOwnedByCore: core.ownsBusinessData,
    sessions,
    runs,
    delegations: delegation,
    todos: { createTodo: andTell(store.createTodo), updateTodo: andTell(store.updateTodo) },
    settings: settings.get,
    permissionModeOf(sessionId) {
      try {
        const session = sessions.getSession(sessionId);
        return session && agentSetup.presets.policyOf(session).permissionMode;
      } catch {
        return undefined; // The turn itself is refused, and says why.
      }
    },
    changed: (goal) => desktop.messages.sendToAll("agent:goal-event", { sessionId: goal.sessionId, state: goal }),
    tellPerson({ sessionId }, { title, body }) {
      const sessionTitle = sessions.getSession(sessionId)?.title ?? "";
      void shell.tellPerson({
        title,
        body: `[${sessionTitle}] ${body}`,
        open: (window) => window.send("tray:open-agent-session", { sessionId, title: sessionTitle }),
      });
    },
  });
  goals.registerHandlers(desktop.messages);
  return goals;
}
