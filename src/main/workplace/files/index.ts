/**
 * Files as pages see them: the folder of a session, what is attached to it, and what its agent has changed. `reach.ts`
 * decides on real paths what a page may see or change.
 */
import type { PageMessages } from "@riziro/desktop";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { attachable } from "./attached-paths";
import type { Files, PersonListener } from "./interface";
import { registerFileHandlers } from "./handlers";
import { readFolder } from "./folder-upload";
import type { FilesPorts } from "./ports";
import { createLocalFileReader } from "./local-file";
import { createMovedFileFinder, createPathFinder, isThere } from "./path-finder";
import { createReach, normalizeFileAccess } from "./reach";
import { createWorkspaceFileSearch } from "./search/workspace-files";
import { createWatchers } from "./watching";
import { createWorkspaceConfigs, type PathList } from "./workspace-config";

export type * from "./interface";

export function createFiles(ports: FilesPorts) {
  const configs = createWorkspaceConfigs(ports);
  const reach = createReach(ports, configs);
  const find = createPathFinder(ports.homeDir, reach);
  const findMoved = createMovedFileFinder(find, reach);
  const listeners: ((path: string) => void)[] = [];
  const personListeners: PersonListener[] = [];
  const watchers = createWatchers(ports, configs, (path, isListed): void => {
    if (isListed) workspaceFiles.forget(path);
    for (const listener of listeners) listener(path);
  });
  const workspaceFiles = createWorkspaceFileSearch(reach, watchers);

  async function follow(access: unknown, ...more: string[]): Promise<void> {
    const { sessionId } = normalizeFileAccess(access);
    if (!sessionId) return;
    const { realInside } = await reach.work({ sessionId });
    const folders = await Promise.all(reach.foldersInReach(sessionId).map(realInside));
    watchers.follow([...folders.filter((folder) => folder !== undefined), ...more]);
  }

  const face: Files = {
    attachedTo: reach.attachedTo,
    foldersInReach: reach.foldersInReach,
    shownPath: reach.shownPath,
    pathInReach: reach.pathInReach,
    async locate(path, access) {
      const found = await findMoved(path, access);
      const real = found && (await reach.shownPath(found));
      return real && (await isThere(real)) ? real : undefined;
    },
    workFolderOf: reach.workFolderOf,
    safetyCheck: reach.safetyCheck,
    keptCheck: reach.keptCheck,
    repositoryReach: reach.repositoryReach,
    ...createLocalFileReader(reach),
    follow,
    followRepository: watchers.followRepository,
    onChanged: (listener) => void listeners.push(listener),
    onPersonWrites: (listener) => void personListeners.push(listener),
    tellPersonWrites: (path, isCommand) => personListeners.forEach((listener) => listener(path, isCommand)),
    worktreeSourcesOf: (slug) => configs.read(reach.knownWorkspace(slug)),
  };
  return {
    ...face,
    outsidePathsOf: configs.outsidePathsOf,
    /** The real path, for what may be handed to agents. Throws for everything else. */
    attachablePath: (path: string, list: PathList) => attachable(reach, path, list),
    async attachToWorkspace(workspace: AgentWorkspace, list: PathList, path: string): Promise<void> {
      configs.attach(workspace, list, await attachable(reach, path, list));
    },
    /** With what lies in it. Throws for what may not be handed to agents. */
    readFolder: async (path: string) =>
      readFolder(await attachable(reach, path, "attachedDirectories"), await reach.safetyCheck()),
    startWatchers: watchers.start,
    stopWatchers: watchers.stop,
    registerHandlers: (messages: PageMessages) =>
      registerFileHandlers(messages, ports, {
        reach,
        find,
        findMoved,
        configs,
        watchers,
        workspaceFiles,
        follow,
        tellPersonWrites: face.tellPersonWrites,
      }),
  };
}
