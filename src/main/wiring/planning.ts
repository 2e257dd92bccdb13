/*
 * Creates planning on its own database and connects it to windows, agent tools, notices and the
 * carried documents. The result is returned because other wiring asks it for coming reminders.
 */
import { rootPlaces } from "@riziro/storage/root";
import { createPlanning } from "../plans/planning";
import type { Areas } from "./areas";

export function wirePlanning({ carried, layout, core, desktop, shell, sessions, runs, chats }: Areas) {
  const planning = createPlanning({
    databasePath: layout.planningDatabasePath,
    windows: desktop.messages,
    presence: desktop.presence,
    sessions,
    chats: chats.get,
    planningWindow: shell.planningWindow,
    showWindowBeside: shell.showWindowBeside,
    // The place decides what the planning page opens at; the remaining fields form the notice.
    tellPerson: ({ place, ...notice }) =>
      void shell.tellPerson({
        ...notice,
        shownWith: "local",
        open: (window) => window.send("planning:show", place, "local"),
      }),
  });
  planning.registerHandlers(desktop.messages);
  core.answerOnDesktop({
    // The agent starts on the Core that the window has selected, but its activation is shown by
    // this desktop before the page gets its answer.
    async "planning:start-todo-agent"({ window }, todo) {
      const activation = await core.askFor(window)("planning:start-todo-agent", todo);
      await planning.showActivation(window, activation);
      return activation;
    },
  });
  carried.documents.push({
    place: rootPlaces.planningDatabasePath,
    needsSessions: true,
    copyTo: planning.store.copyPlanningTo,
    merge: (packed, context) => planning.merge(packed as string, context),
  });
  runs.addTools({
    name: "planning",
    group: "automation",
    toolsFor: planning.toolsFor,
    isThere: (id) => (planning.store.getTodo(id) ?? planning.store.getCalendarEvent(id)) !== undefined,
  });
  return planning;
}
