import { join } from "node:path";
import { createProcessGuard } from "@riziro/agent-core/processes";
import { createEnvironment } from "../environment";
import { registerEnvironmentHandlers } from "../environment/handlers";
import type { Base } from "./base";

export type EnvironmentArea = ReturnType<typeof wireEnvironment>;

/** Where the commands of agents run: the machine's programs and shells, and the guard over their processes. */
export function wireEnvironment({ layout, isPackaged, desktop, settings, builtDirectory }: Base) {
  const environment = createEnvironment({
    paths: layout,
    isPackaged,
    shellPreference: () => settings.get().agentShellPreference,
  });
  registerEnvironmentHandlers(desktop.messages, environment);
  const processes = createProcessGuard({ watcherProgram: join(builtDirectory, "process-watcher.js") });
  return { ...environment, processes };
}
