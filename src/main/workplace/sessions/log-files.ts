/**
 * Where a session's history lies: in the application's folder ("managed"), or in its project's, with which it then
 * travels. A project's folder is filled by others too, so no path in it is handed out that leads through a link.
 */
import { accessSync, constants, existsSync, lstatSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { resolveWithoutLinks } from "@riziro/storage/files";
import { resolveSessionStorePaths, type ConfigLayout } from "@riziro/storage/root";
import { pathsBesideLog, messagePathIn } from "@riziro/storage/sessions";
import { isProjectThere, WorkspaceRootMissingError } from "@riziro/storage/workspaces";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { SessionPlace } from "./interface";

export type LogFiles = ReturnType<typeof createLogFiles>;

export const PROJECT_FOLDER = ".riziro";
export const PROJECT_LOG = "messages.jsonl";
export const PROJECT_MIRROR = "session.json";
/** Whatever the runtime: the first that kept something there has given it its name. */
export const PROJECT_RUNTIME_FOLDER = "pi";

/** Something in a project's hidden folder. Throws when the project is not there, a link lies on the way, or it is a pipe. */
export function projectPath(rootPath: string, ...names: string[]): string {
  if (!isProjectThere(rootPath)) throw new WorkspaceRootMissingError(rootPath);
  const path = resolveWithoutLinks(rootPath, join(PROJECT_FOLDER, ...names));
  const stats = lstatSync(path, { throwIfNoEntry: false });
  // Whoever opened it would wait for ever, and the host with them.
  if (stats && !stats.isFile() && !stats.isDirectory()) throw new Error(`不是普通文件: ${path}`);
  return path;
}

export const projectSessionPath = (rootPath: string, sessionId: string, ...names: string[]) =>
  projectPath(rootPath, "sessions", assertSafePathSegment(sessionId, "sessionId"), ...names);

export function isFolder(path: string | undefined): path is string {
  try {
    return path !== undefined && statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** False for a project that cannot be written. */
export function takesSessions(rootPath: string): boolean {
  const sessions = projectPath(rootPath, "sessions");
  try {
    accessSync([sessions, dirname(sessions)].find(existsSync) ?? rootPath, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

const namesBesideLog = (id: string) => [`${id}-graph.jsonl`, `${id}-pi-harness.jsonl`];

/** In a project these names in a session's folder are the program's, and no work of the agent or the person. */
export const isStateName = (sessionId: string, name: string): boolean =>
  name.toLowerCase() === PROJECT_RUNTIME_FOLDER ||
  namesBesideLog(sessionId).includes(name) ||
  /^(session\.json|messages\.jsonl)($|\.)/i.test(name);

export function createLogFiles(layout: ConfigLayout, getWorkspace: (id: string) => AgentWorkspace | undefined) {
  const central = resolveSessionStorePaths(layout.configDir);

  /** Undefined for the managed layout. */
  function projectOf({ workspaceId, storageLayout }: SessionPlace): string | undefined {
    if (storageLayout !== "project" || !workspaceId) return undefined;
    const workspace = getWorkspace(workspaceId);
    if (!workspace) throw new Error(`Agent 工作区不存在: ${workspaceId}`);
    if (workspace.degradedFromProject) throw new WorkspaceRootMissingError(workspace.name);
    return workspace.rootPath;
  }

  return {
    projectOf,
    logOf(place: SessionPlace): string {
      const root = projectOf(place);
      return root ? projectSessionPath(root, place.id, PROJECT_LOG) : messagePathIn(central)(place.id);
    },
    /** The task graph's log, and the ledger of the engine. */
    filesBesideLog(place: SessionPlace): string[] {
      const root = projectOf(place);
      if (!root) return pathsBesideLog(central, place.id);
      return namesBesideLog(place.id).map((name) => projectSessionPath(root, place.id, name));
    },
    blobsOf(place: SessionPlace): string {
      const root = projectOf(place);
      return root ? projectPath(root, "blobs") : layout.blobsDir;
    },
    runtimeFolderOf(place: SessionPlace): string {
      const root = projectOf(place);
      if (root) return projectSessionPath(root, place.id, PROJECT_RUNTIME_FOLDER);
      return join(layout.sdkConfigDir, "pi-sessions", assertSafePathSegment(place.id, "sessionId"));
    },
  };
}
