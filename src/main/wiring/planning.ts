import { createPlanning } from "../planning";
import type { Base } from "./base";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";

export type PlanningArea = ReturnType<typeof wirePlanning>;

export function wirePlanning(
  { layout, core, desktop }: Base,
  { shell, sessions }: { shell: ShellArea; sessions: SessionsArea },
) {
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
  return planning;
}
