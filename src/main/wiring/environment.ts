/*
 * Sets up the programs and shells that commands run with, the guard over their processes, and the
 * installers. Settings, addresses and the http client are passed as functions, so each is read
 * when it is needed and a later change counts. The caller gets the environment's own members
 * together with the guard and the installers in one object.
 */
import { join } from "node:path";
import { createProcessGuard, endLeftRunning } from "@riziro/agent-core/processes";
import { createEnvironment } from "../workplace/environment";
import { registerEnvironmentHandlers } from "../workplace/environment/handlers";
import { createInstallers } from "../workplace/installers";
import { builtInInstallers } from "../workplace/installers/built-in";
import type { With } from "./areas";

/** Where the commands of agents run: the machine's programs and shells, and the guard over their processes. */
export function wireEnvironment(areas: With<"services">) {
  const { layout, isPackaged, desktop, settings, addresses, builtDirectory, services, workUnderWay, startup } = areas;
  const { channels } = services;
  const environment = createEnvironment({
    paths: layout,
    isPackaged,
    shellPreference: () => settings.get().agentShellPreference,
    found: (status) => desktop.messages.sendToAll("runtime:status-changed", status),
  });
  registerEnvironmentHandlers(desktop.messages, environment);
  const recordsFolder = layout.runningProcessesDir;
  const processes = createProcessGuard({ program: join(builtDirectory, "process-watcher.js"), recordsFolder });
  // Takes the same folder that the guard above is given for its records; with two different
  // folders, processes left from an earlier run would not be found.
  startup.push({ label: "endLeftRunning", kind: "after-start", run: () => endLeftRunning(recordsFolder) });
  const installers = createInstallers({
    http: () => channels.http,
    folder: layout.installersDir,
    address: () => addresses.installers,
    builtIn: builtInInstallers,
    openPath: (path) => desktop.system.openPath(path),
  });
  installers.registerHandlers(desktop.messages);
  // An empty list means that no download is under way.
  workUnderWay.push(() => (installers.isDownloading() ? ["安装包的下载"] : []));
  return { ...environment, processes, installers };
}
