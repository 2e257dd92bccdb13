/** The one place that says where a session works. A path is only ever formed from a known workspace and a plain id. */
import { existsSync, readdirSync } from "node:fs";
import { join, relative, sep } from "node:path";
import {
  atomicWriteFileSync,
  ensureFolder,
  errorCode,
  PathOutsideError,
  readPlainFileSync,
  resolveInside,
} from "@riziro/storage/files";
import type { ConfigLayout } from "@riziro/storage/root";
import { createWorkspaceFolders } from "@riziro/storage/workspaces";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { SessionFolders, SessionPlace } from "./interface";
import { PROJECT_RUNTIME_FOLDER, projectSessionPath, type LogFiles } from "./log-files";
import type { Workspaces } from "./workspaces";

export type Folders = ReturnType<typeof createFolders>;

const SHARED_FILES = "workspace-files";
const ERRORS_LOG = "session-errors.log";
const LARGEST_SETTINGS = 2 ** 20;

export function createFolders(
  layout: ConfigLayout,
  workspaces: Workspaces,
  logFiles: LogFiles,
  findSession: (id: string) => SessionPlace | undefined,
) {
  const storages = createWorkspaceFolders({ ...layout, findWorkspace: workspaces.findBySlug });
  const storageOf = (workspace: AgentWorkspace) => storages.resolveWorkspaceStorage(workspace.slug, workspace);

  /** A session that names no workspace works in the default one. */
  function workspaceOf({ workspaceId }: SessionPlace): AgentWorkspace {
    const workspace = workspaceId ? workspaces.get(workspaceId) : workspaces.ensureDefault();
    if (!workspace) throw new Error(`Agent 工作区不存在: ${workspaceId}`);
    return workspace;
  }

  /** A child works on its parent's files, and what it makes is there for both. `arriving`: not in the list yet. */
  function parentIn(
    { workspaceId, parentSessionId }: SessionPlace,
    arriving: readonly SessionPlace[] = [],
  ): string | undefined {
    const parent = parentSessionId
      ? (findSession(parentSessionId) ?? arriving.find(({ id }) => id === parentSessionId))
      : undefined;
    return parent && parent.workspaceId === workspaceId ? assertSafePathSegment(parent.id, "sessionId") : undefined;
  }

  function of(session: SessionPlace, givenStorageDir?: string, arriving?: readonly SessionPlace[]): SessionFolders {
    const name = assertSafePathSegment(session.id, "sessionId");
    const workspace = workspaceOf(session);
    const workspaceStorage = storageOf(workspace);
    const { mode, rootPath, configDir, runtimeDir } = workspaceStorage;
    const storageDir = givenStorageDir ?? join(configDir, "sessions", name);
    const parent = parentIn(session, arriving);
    const workDir = parent ? join(configDir, "sessions", parent) : storageDir;
    const cwd = mode === "project" ? rootPath : workDir;
    const contextDir = join(storageDir, ".context");
    return {
      workspace,
      workspaceStorage,
      cwd,
      storageDir,
      workDir: mode === "project" ? storageDir : workDir,
      contextDir,
      plansDir: join(contextDir, "plan"),
      errorsLogPath: join(contextDir, ERRORS_LOG),
      plansDirectory: relative(cwd, contextDir),
      workspaceRoot: rootPath,
      workspaceFilesDir: join(runtimeDir, SHARED_FILES),
      stateDirectories: { runtime: layout.sdkConfigDir, session: runtimeFolderOf(session, storageDir) },
    };
  }

  /** Unchecked, so that it can be told where a project is away; `prepare` checks it. */
  function runtimeFolderOf(session: SessionPlace, storageDir: string): string {
    const isInProject = session.storageLayout === "project" && workspaceOf(session).rootPath;
    return isInProject ? join(storageDir, PROJECT_RUNTIME_FOLDER) : logFiles.runtimeFolderOf({ id: session.id });
  }

  function prepare(session: SessionPlace): SessionFolders {
    const workspace = workspaceOf(session);
    if (workspace.storageMode !== "project") workspaces.prepareFolder(workspace.slug);
    if (workspace.rootPath) assertNoLinks(workspace.rootPath, session.id);
    if (workspace.degradedFromProject) throw new Error(`项目「${workspace.name}」的文件夹记录已丢失，请先重新定位`);
    const folders = of(session, storages.getAgentSessionStorageDir(workspace.slug, session.id));
    // The agent writes here too, and may have put links in the place of these.
    if (workspace.storageMode !== "project") resolveInside(folders.workspaceRoot, folders.storageDir);
    if (workspace.storageMode !== "project") ensureFolder(resolveInside(folders.workspaceRoot, folders.workDir));
    ensureFolder(resolveInside(folders.storageDir, folders.plansDir));
    ensureFolder(folders.workspaceFilesDir);
    ensureFolder(folders.stateDirectories.session);
    settleClaudeSettings(folders);
    return folders;
  }

  /** Agents write there too, and may have put a link in its place. */
  function prepareSharedFiles(workspace: AgentWorkspace): string {
    const { runtimeDir } = storageOf(workspace);
    const folder = join(runtimeDir, SHARED_FILES);
    ensureFolder(folder);
    resolveInside(runtimeDir, folder);
    return folder;
  }

  /**
   * The real path of something that lies in the session's own folder or among the files that its workspace shares. The
   * rest of a workspace's folder is other sessions' work and configuration, keys among it, and a message may name any path.
   */
  function realPathInReach(session: SessionPlace, path: string): string | undefined {
    const { runtimeDir, rootPath, configDir } = storageOf(workspaceOf(session));
    const isOwn = ([area, name]: string[]) =>
      area === "sessions" && (name === session.id || (name !== undefined && name === parentIn(session)));
    const within = (root: string, folder: string, isInReach: (steps: string[]) => boolean) => {
      if (!existsSync(root)) return undefined;
      try {
        const real = resolveInside(root, path);
        return isInReach(relative(join(resolveInside(root, "."), folder), real).split(sep)) ? real : undefined;
      } catch (error) {
        if (error instanceof PathOutsideError) return undefined;
        throw error;
      }
    };
    return (
      within(runtimeDir, "", (steps) => isOwn(steps) || (steps[0] === SHARED_FILES && steps.length > 1)) ??
      within(rootPath, relative(rootPath, configDir), isOwn)
    );
  }

  return {
    realPathInReach,
    of: (session: SessionPlace, arriving?: readonly SessionPlace[]) => of(session, undefined, arriving),
    prepare,
    prepareSharedFiles,
    storageOf,
    workspaceOf,
  };
}

/** A turn appends to its log of errors, and a runtime to what it finds among its transcripts. */
function assertNoLinks(rootPath: string, sessionId: string): void {
  projectSessionPath(rootPath, sessionId, ".context", ERRORS_LOG);
  const folder = projectSessionPath(rootPath, sessionId, PROJECT_RUNTIME_FOLDER);
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    projectSessionPath(rootPath, sessionId, PROJECT_RUNTIME_FOLDER, name);
  }
}

/** Two of its fields are ours. A file that cannot be understood is somebody's work in progress, and stays as it is. */
function settleClaudeSettings({ storageDir, plansDirectory }: SessionFolders): void {
  try {
    const path = resolveInside(storageDir, join(".claude", "settings.json"));
    const settings = readSettings(path);
    if (!isRecord(settings)) throw new Error("不是 JSON 对象");
    if (settings.plansDirectory === plansDirectory && settings.skipWebFetchPreflight === true) return;
    const text = JSON.stringify({ ...settings, plansDirectory, skipWebFetchPreflight: true }, null, 2);
    atomicWriteFileSync(path, text, undefined, { isFlushed: false });
  } catch (error) {
    console.warn(`[Agent 会话] .claude/settings.json 无法更新，保持原样 (${storageDir}):`, error);
  }
}

function readSettings(path: string): unknown {
  try {
    return JSON.parse(readPlainFileSync(path, LARGEST_SETTINGS, { followsLinks: true }).toString().trim() || "{}");
  } catch (error) {
    if (errorCode(error) === "ENOENT") return {};
    throw error;
  }
}
