import { version } from "../../../package.json";
import { createTaskService } from "../task-service";
import type { AgentsArea } from "./agents";
import type { Base } from "./base";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";

interface AreasBelow {
  services: Services;
  sessions: SessionsArea;
  runs: AgentsArea["runs"];
}

export function wireTaskService(base: Base, { services, sessions, runs }: AreasBelow) {
  const { layout, isPackaged, settings, desktop } = base;
  const taskService = createTaskService({
    paths: { config: layout.taskServiceConfigPath, folder: layout.taskServiceDir },
    agentId: isPackaged ? "riziro" : "dazedo-dez",
    version,
    settings: settings.get,
    sessions,
    runs,
    findChannel: (id) => services.channels.store.find(id),
  });
  taskService.registerHandlers(desktop.messages);
  return taskService;
}
