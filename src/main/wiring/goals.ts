/*
 * Creates the goals and ties them to runs, approvals, chats and the planning store. Delegation and
 * goals need each other: goals take the finished delegations, and are then handed back through
 * connectGoals. After that they are registered wherever work that rests, waits or is carried over
 * has to be known.
 */
import { goalGoesOnAt } from "@riziro/shared/goals";
import { rootPlaces } from "@riziro/storage/root";
import { createGoals } from "../plans/goals";
import type { Planning } from "../plans/planning";
import type { Areas } from "./areas";
import type { wireDelegation } from "./delegation";

interface GoalsNeeds {
  planning: Planning;
  delegation: ReturnType<typeof wireDelegation>;
}

export function wireGoals(areas: Areas, { planning, delegation }: GoalsNeeds) {
  const { layout, desktop, core, settings, shell, services, sessions, agentSetup, runs, approvals } = areas;
  const goals = createGoals({
    path: layout.goalsPath,
    sessions,
    runs,
    delegations: delegation,
    todos: planning.store,
    settings: settings.get,
    whyUnreachable: services.channels.whyUnreachable,
    permissionModeOf(sessionId) {
      try {
        const session = sessions.getSession(sessionId);
        return session && agentSetup.presets.policyOf(session).permissionMode;
      } catch {
        return undefined; // The turn itself is refused, and says why.
      }
    },
    changed: (goal) => desktop.messages.sendToAll("agent:goal-event", { sessionId: goal.sessionId, state: goal }),
    // The chats are fetched only when there is news, so they need not exist while the goals are
    // being wired.
    tellChat: ({ sessionId }, news) => areas.chats.get().tellFollower(sessionId, news),
    tellPerson({ sessionId }, { title, body }) {
      // A session that is gone gives an empty title, and the body then begins with "[]".
      const sessionTitle = sessions.getSession(sessionId)?.title ?? "";
      void shell.tellPerson({
        title,
        body: `[${sessionTitle}] ${body}`,
        open: (window) => shell.openSession(window, { sessionId, title: sessionTitle }),
      });
    },
  });
  delegation.connectGoals(goals);
  goals.registerHandlers(desktop.messages);
  // Two ways to the same answer: from the goals held here, or by asking the local core for the
  // goal.
  areas.restingWork.push(
    core.either(
      (id) => goalGoesOnAt(goals.get(id)),
      async (id) => goalGoesOnAt(await core.localCore.ask("agent:goal-get", id)),
    ),
  );
  areas.carried.documents.push({ place: rootPlaces.goalsPath, needsSessions: true, merge: goals.merge });
  areas.workUnderWay.push(goals.resting);
  approvals.follow(goals.hearRequest);
  sessions.locks.addTenant({ release: goals.rest });
  runs.addCompanion(goals.companion);
  runs.addTools({ name: "goal", toolsFor: goals.toolsFor });
  return goals;
}
