/** Which places a page may see, and which it may change on whose behalf. Only real paths are ever compared. */
import { basename, dirname, isAbsolute, join, sep } from "node:path";
import {
  isWithin,
  leadsAnywhere,
  personalFolders,
  realPathOf,
  stepsWithin,
  temporaryFolder,
} from "@riziro/storage/files";
import { findSecretPlaces, isServerSettings } from "@riziro/storage/root";
import { isRecord } from "@riziro/shared";
import { codedError } from "@riziro/shared/failures";
import type { AgentWorkspace, FileAccess } from "@riziro/shared/messages";
import type { AttachedPaths, ReachCheck } from "./interface";
import type { FilesPorts } from "./ports";
import { mainFolderOf } from "./linked-worktree";
import type { WorkspaceConfigs } from "./workspace-config";

export type Reach = ReturnType<typeof createReach>;

const SECRETS_LIFE_MS = 2000;
const SYSTEM_PLACES = /^(\/(private\/)?(etc|proc|sys|dev|boot)|[a-z]:\\Windows)([\\/]|$)/i;

export const isAbsolutePath = (value: unknown): value is string =>
  typeof value === "string" && isAbsolute(value) && !value.includes("\0");

export function normalizeFileAccess(value: unknown): FileAccess {
  if (!isRecord(value)) return {};
  const { sessionId, workspaceSlug, candidateBasePaths, preflight } = value;
  return {
    ...(typeof sessionId === "string" && { sessionId }),
    ...(typeof workspaceSlug === "string" && { workspaceSlug }),
    ...(Array.isArray(candidateBasePaths) && { candidateBasePaths: candidateBasePaths.filter(isAbsolutePath) }),
    ...(typeof preflight === "boolean" && { preflight }),
  };
}

export function refuse(path: unknown): never {
  console.warn("[IPC] 拒绝越界路径:", path);
  throw codedError("OUT_OF_REACH", "访问路径不在允许范围内");
}

const distinct = (...lists: (readonly string[] | undefined)[]) => [...new Set(lists.flatMap((list) => list ?? []))];

export function createReach({ layout, homeDir, sessions, storageOf }: FilesPorts, configs: WorkspaceConfigs) {
  const workspaceOf = (slug: unknown) => sessions.listWorkspaces().find((workspace) => workspace.slug === slug);

  function knownWorkspace(slug: unknown): AgentWorkspace {
    const workspace = workspaceOf(slug);
    if (!workspace) throw new Error(`Agent 工作区不存在: ${String(slug)}`);
    return workspace;
  }

  function attachedTo(sessionId: string): AttachedPaths {
    const session = sessions.getSession(sessionId);
    if (!session) return { directories: [], files: [] };
    const config = configs.read(sessions.foldersOf(sessionId).workspace);
    // A child has what its parent has.
    const parent = session.parentSessionId ? sessions.getSession(session.parentSessionId) : undefined;
    return {
      directories: distinct(session.attachedDirectories, parent?.attachedDirectories, config.attachedDirectories),
      files: distinct(session.attachedFiles, parent?.attachedFiles, config.attachedFiles),
    };
  }

  function foldersInReach(sessionId: string): string[] {
    if (!sessions.getSession(sessionId)) return [];
    const { cwd, storageDir, workspaceFilesDir } = sessions.foldersOf(sessionId);
    return distinct([cwd, storageDir, workspaceFilesDir], attachedTo(sessionId).directories);
  }

  /** Agents and clones may have put links in the place of the folders below these, so only these are roots. */
  function rootsOfWorkspace(workspace: AgentWorkspace, withRepositories: boolean): string[] {
    const { rootPath, runtimeDir } = storageOf(workspace);
    const { attachedDirectories, attachedFiles, worktreeRepos } = configs.read(workspace);
    const repositories = withRepositories ? worktreeRepos.map(({ repoPath }) => repoPath) : [];
    return [rootPath, runtimeDir, ...attachedDirectories, ...attachedFiles, ...repositories];
  }

  /** Where sessions of all workspaces work. */
  const workspaceFolders = (): string[] =>
    distinct(
      ...sessions.listWorkspaces().map((workspace) => {
        const { rootPath, runtimeDir } = storageOf(workspace);
        return [rootPath, runtimeDir, ...configs.read(workspace).attachedDirectories];
      }),
    );

  async function workFolderOf(real: string): Promise<string> {
    const own = dirname(real);
    const managed = await realPathOf(layout.agentWorkspacesDir);
    if (isWithin(managed, own)) {
      const steps = stepsWithin(managed, own);
      return join(managed, ...steps.slice(0, steps[1] === "sessions" ? 3 : 2));
    }
    const around = (await Promise.all(workspaceFolders().map(realPathOf))).filter((folder) => isWithin(folder, own));
    return around.reduce((inner, folder) => (folder.length > inner.length ? folder : inner), around[0] ?? own);
  }

  /** A request on nobody's behalf reaches what any session does. */
  function workRoots({ sessionId, workspaceSlug }: FileAccess, withRepositories = false): string[] {
    const isAnybody = sessionId === undefined && workspaceSlug === undefined;
    const session = sessionId === undefined ? undefined : sessions.getSession(sessionId);
    const workspaces = isAnybody
      ? sessions.listWorkspaces()
      : [session && sessions.foldersOf(session.id).workspace, workspaceOf(workspaceSlug)];
    return distinct(
      ...workspaces.map((workspace) => workspace && rootsOfWorkspace(workspace, withRepositories)),
      ...(isAnybody ? sessions.listSessions(true) : [session]).flatMap((one) => [
        one?.attachedDirectories,
        one?.attachedFiles,
      ]),
    );
  }

  let known: { at: number; places: Promise<string[]> } | undefined;
  /** Finding them takes hundreds of looks at the disk, and a search asks with every letter. */
  function secretPlaces(): Promise<string[]> {
    const now = performance.now();
    if (!known || now - known.at > SECRETS_LIFE_MS)
      known = { at: now, places: findSecretPlaces(layout.configDir, homeDir) };
    return known.places;
  }

  /** What the program keeps for itself in its own folder: everything but the work, and what agents are told to read. */
  async function ownData(): Promise<(real: string) => boolean> {
    const { agentWorkspacesDir, attachmentsDir, handoffsDir, globalMemoryDir } = layout;
    const open = [agentWorkspacesDir, attachmentsDir, handoffsDir, globalMemoryDir, layout.globalSkillsDir];
    const [root, ...work] = await Promise.all([layout.configDir, ...open].map(realPathOf));
    return (real) => isWithin(root!, real) && !work.some((folder) => isWithin(folder, real));
  }

  async function safetyCheck(): Promise<(real: string) => boolean> {
    const [secrets, isOwnData] = await Promise.all([secretPlaces(), ownData()]);
    return (real) =>
      !leadsAnywhere(real) &&
      !SYSTEM_PLACES.test(real) &&
      !isServerSettings(real) &&
      !isOwnData(real) &&
      !secrets.some((secret) => isWithin(secret, real));
  }

  async function checkOver(givenRoots: string[]): Promise<ReachCheck> {
    const [isSafe, roots] = await Promise.all([safetyCheck(), Promise.all(givenRoots.map(realPathOf))]);
    const holds = (real: string) => roots.some((root) => isWithin(root, real)) && isSafe(real);
    async function realInside(path: unknown): Promise<string | undefined> {
      const real = isAbsolutePath(path) ? await realPathOf(path) : undefined;
      return real && holds(real) ? real : undefined;
    }
    return { isSafe, holds, realInside };
  }

  /** Where agents work: what may be searched, and changed. */
  const work = (access?: unknown) => checkOver(workRoots(normalizeFileAccess(access)));
  /** What may be changed or run in a page is more: agents also leave their results in the person's usual folders. */
  const around = async (access?: unknown) =>
    checkOver([
      layout.agentWorkspacesDir,
      temporaryFolder("riziro-preview"),
      // Copies of files that lie with a Core.
      temporaryFolder("riziro-core-host"),
      // Some programs know only the usual names.
      ...Object.entries(await personalFolders(homeDir)).flatMap(([usual, folder]) => [join(homeDir, usual), folder]),
      ...workRoots(normalizeFileAccess(access)),
    ]);

  async function keptCheck(): Promise<(entry: string) => boolean> {
    const [configDir, workspacesDir] = await Promise.all([layout.configDir, layout.agentWorkspacesDir].map(realPathOf));
    return (entry) => isKeptByProgram(entry, configDir!, workspacesDir!);
  }
  const isKept = async (entry: string) => (await keptCheck())(entry);

  return {
    knownWorkspace,
    keptCheck,
    isKeptByProgram: isKept,
    repositoryReach: (access: FileAccess) => checkOver(workRoots(access, true)),
    attachedTo,
    foldersInReach,
    workspaceFolders,
    workFolderOf,
    safetyCheck,
    work,
    async shownPath(path: unknown): Promise<string | undefined> {
      if (!isAbsolutePath(path)) return undefined;
      const [real, isSafe] = await Promise.all([realPathOf(path), safetyCheck()]);
      return isSafe(real) ? real : undefined;
    },
    async pathInReach(path: unknown, access?: unknown): Promise<string | undefined> {
      const { realInside, isSafe } = await around(access);
      const inside = await realInside(path);
      if (inside || !isAbsolutePath(path)) return inside;
      // Agents like to work on a branch beside the project's folder.
      const real = await realPathOf(path);
      const main = isSafe(real) ? await mainFolderOf(real) : undefined;
      return main && (await work(access)).holds(main) ? real : undefined;
    },

    /** An entry that may be renamed, moved or removed. A link is such an entry itself, whatever it leads to. */
    async changeableEntry(path: unknown, access?: unknown): Promise<string> {
      if (!isAbsolutePath(path) || /^\.{0,2}$/.test(basename(path))) refuse(path);
      const { holds } = await work(access);
      const folder = await realPathOf(dirname(path));
      const entry = join(folder, basename(path));
      if (!holds(folder) || !holds(entry)) refuse(path);
      if ((await secretPlaces()).some((secret) => isWithin(entry, secret))) refuse(path);
      if (await isKept(entry)) {
        throw new Error("这是 Riziro 或 Git 自己的数据，不能在这里更改");
      }
      return entry;
    },
  };
}

/** Of a workspace's own folder only the work is the person's: what lies in a session's folder, and the shared files. */
function isKeptByProgram(entry: string, configDir: string, workspacesDir: string): boolean {
  const steps = entry.toLowerCase().split(sep);
  if (steps.includes(".git")) return true;
  const isManaged = isWithin(workspacesDir, entry);
  if (!isManaged && isWithin(configDir, entry)) return true;
  if (!isManaged && !steps.includes(".riziro")) return false;
  const [area, name, own] = isManaged
    ? stepsWithin(workspacesDir, entry).slice(1)
    : steps.slice(steps.lastIndexOf(".riziro") + 1);
  if (area === "workspace-files") return !name;
  return area !== "sessions" || !own || (!isManaged && isSessionState(own));
}

/** In a project a session's log lies among its files. */
export const holdsSessionState = (folder: string) => dirname(folder).endsWith(`${sep}.riziro${sep}sessions`);
export const isSessionState = (name: string) =>
  /^(pi$|messages\.jsonl|session\.json|[\da-f-]{36}-(graph|pi-harness)\.jsonl$)/.test(name);
