/** Where a workspace keeps its data: in the application's own folder, or inside a project folder of the user's. */
import { accessSync, constants, existsSync, mkdirSync } from "node:fs";
import { dirname, isAbsolute, join, resolve } from "node:path";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import { errorCode, realpathSync } from "../files";
import { assertProjectSessionPathInside } from "../root";
import { isProjectThere } from "./project-there";

export interface WorkspaceStorage {
  mode: "project" | "managed";
  /** What the user sees as the workspace. */
  rootPath: string;
  /** Skills, servers, memory, presets and sessions; in a project they travel with it. */
  configDir: string;
  /** What stays on this machine. */
  runtimeDir: string;
  /** The record asks for a project folder and has none that can be used. */
  degradedFromProject?: true;
}

interface WorkspaceFolders {
  resolveWorkspaceStorage(slug: string, workspace: WorkspaceRecord | undefined): WorkspaceStorage;
  /** The working directory of a session, which exists when this returns. */
  getAgentSessionStorageDir(workspaceSlug: string, sessionId: string): string;
}

type WorkspaceRecord = Pick<AgentWorkspace, "storageMode" | "rootPath" | "degradedFromProject">;

export class WorkspaceRootMissingError extends Error {
  /** As the disk's refusals have one: what waits to be stored is tried again. */
  readonly code = "WORKSPACE_ROOT_MISSING";

  constructor(readonly rootPath: string) {
    super(`工作区的项目文件夹不存在或无法访问: ${rootPath}`);
    this.name = "WorkspaceRootMissingError";
  }
}

/** Before anything is written: a folder that we made in the project's place would be taken for the project. */
export function assertWorkspaceThere({ mode, rootPath }: Pick<WorkspaceStorage, "mode" | "rootPath">): void {
  if (mode === "project" && !isProjectThere(rootPath)) throw new WorkspaceRootMissingError(rootPath);
}

export function createWorkspaceFolders(options: {
  agentWorkspacesDir: string;
  findWorkspace(slug: string): WorkspaceRecord | undefined;
}): WorkspaceFolders {
  function resolveWorkspaceStorage(slug: string, workspace: WorkspaceRecord | undefined): WorkspaceStorage {
    const managed = join(options.agentWorkspacesDir, assertSafePathSegment(slug, "workspaceSlug"));
    const { rootPath, storageMode, degradedFromProject } = workspace ?? {};
    if (rootPath && isAbsolute(rootPath)) {
      const project = canonicalPath(rootPath);
      return { mode: "project", rootPath: project, configDir: join(project, ".riziro"), runtimeDir: managed };
    }
    const isDegraded = storageMode === "project" || degradedFromProject === true;
    const storage = { mode: "managed", rootPath: managed, configDir: managed, runtimeDir: managed } as const;
    return isDegraded ? { ...storage, degradedFromProject: true } : storage;
  }

  return {
    resolveWorkspaceStorage,
    getAgentSessionStorageDir(workspaceSlug, sessionId) {
      const storage = resolveWorkspaceStorage(workspaceSlug, options.findWorkspace(workspaceSlug));
      const name = assertSafePathSegment(sessionId, "sessionId");
      const folder = join(storage.configDir, "sessions", name);
      if (storage.mode === "managed") return ensureSessionFolder(folder);

      assertWorkspaceThere(storage);
      assertProjectSessionPathInside(storage.rootPath, folder);
      try {
        return ensureSessionFolder(folder);
      } catch (error) {
        if (!refusesWrites.has(errorCode(error))) throw error;
        const central = join(storage.runtimeDir, "sessions", name);
        mkdirSync(central, { recursive: true, mode: 0o700 });
        console.warn(`[配置] 项目目录不可写，会话数据回退中央目录: ${central}`);
        return central;
      }
    },
  };
}

const refusesWrites = new Set<string | undefined>(["EACCES", "EPERM", "EROFS"]);

const nearestThere = (path: string): string =>
  existsSync(path) || dirname(path) === path ? path : nearestThere(dirname(path));

function ensureSessionFolder(folder: string): string {
  if (existsSync(folder)) return folder;
  // Making the parents too, Node.js says ENOENT for a disk that is read-only.
  accessSync(nearestThere(folder), constants.W_OK);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  console.info(`[配置] 已创建 Agent 会话工作目录: ${folder}`);
  return folder;
}

/** Two paths name the same folder exactly when this is the same for both. */
function canonicalPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path);
  }
}
