import type { PageMessages } from "@riziro/desktop";
import { registerAttachedPaths } from "./attached-paths";
import type { Files } from "./face";
import type { FilesPorts } from "./ports";
import { createReach } from "./reach";
import { createWorkspaceFileSearch } from "./search/workspace-files";
import { createWatchers } from "./watching";
import { createWorkspaceConfigs } from "./workspace-config";

export type * from "./face";
export type { FilesPorts };

export function createFiles(ports: FilesPorts) {
  const configs = createWorkspaceConfigs(ports);
  const reach = createReach(ports, configs);
  const watchers = createWatchers(ports, configs, (path): void => workspaceFiles.forget(path));
  const workspaceFiles = createWorkspaceFileSearch(reach, watchers);

  const face: Files = {
    attachedTo: reach.attachedTo,
    foldersInReach: reach.foldersInReach,
    readablePath: reach.readablePath,
  };
  return {
    ...face,
    outsidePathsOf: configs.outsidePathsOf,
    cleanupStaleAttachedPaths: configs.cleanupStaleAttachedPaths,
    startWatchers: watchers.start,
    stopWatchers: watchers.stop,
    registerHandlers(messages: PageMessages): void {
      registerAttachedPaths(messages, ports, { reach, configs, changed: watchers.attachedChanged });
      messages.handle("agent:search-workspace-files", (_, ...request) => workspaceFiles.search(...request));
    },
  };
}
