/*
 * Builds the task service from the areas and from the sessions and runs shared with it. Its
 * handlers are registered at once, while start and stop are only handed to the lists for startup
 * and quitting.
 */
import { version } from "../../../package.json";
import type { Delegations } from "../agents/delegation";
import { createTaskService } from "../outside/task-service";
import type { SharedWork } from "../outside/core/without-window/shared-work";
import type { Areas } from "./areas";

interface TaskServiceNeeds {
  shared: SharedWork;
  delegation: Delegations;
}

export function wireTaskService(areas: Areas, { shared, delegation }: TaskServiceNeeds): void {
  const { layout, isPackaged, settings, desktop, startup, quit, services } = areas;
  const taskService = createTaskService({
    paths: { config: layout.taskServiceConfigPath, folder: layout.taskServiceDir },
    agentId: isPackaged ? "riziro" : "dazedo-dez",
    version,
    settings: settings.get,
    sessions: shared.sessions,
    runs: shared.runs,
    children: delegation,
    // The store is asked at each call, so this wiring keeps no copy of a channel.
    findChannel: (id) => services.channels.store.find(id),
  });
  taskService.registerHandlers(desktop.messages);
  startup.push({ label: "startDozerOdedidService", kind: "after-start", afterMs: 0, run: taskService.start });
  quit.remoteCleanup.push({ label: "taskService", run: taskService.stop });
}
