import { createPlanning } from "../planning";
import type { Areas } from "./areas";

export function wirePlanning({ layout, core, desktop, shell, sessions, runs }: Areas) {
  const planning = createPlanning({
    databasePath: layout.planningDatabasePath,
    isOwnedByCore: core.ownsBusinessData,
    windows: desktop.messages,
    presence: desktop.presence,
    sessions,
    planningWindow: shell.planningWindow,
    showMainWindow: shell.showMainWindow,
    tellPerson: ({ place, ...notice }) =>
      void shell.tellPerson({
        ...notice,
        isOnScreen: true,
        open: (window) => window.send("planning:show", place),
      }),
  });
  planning.registerHandlers(desktop.messages);
  runs.addTools({ name: "planning", group: "automation", toolsFor: planning.toolsFor });
  return planning;
}
