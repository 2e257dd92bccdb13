/**
 * The list of all workspaces. Sessions name their workspace by an id that stands nowhere else, so a list that cannot
 * be read is never taken for an empty one: reading and writing refuse until it is rebuilt or mended.
 */
import { isAbsolute } from "node:path";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { assertHere, createJsonDocument, fileStamp, isAway, leftRecords, stampOfMoment } from "../files";

interface WorkspaceList {
  /** In the order in which they are shown. */
  read(): readonly AgentWorkspace[];
  write(workspaces: readonly AgentWorkspace[]): void;
  /** What the files still tell of a list that cannot be read, in its order. */
  left(): AgentWorkspace[];
  /** Takes the place of a list that cannot be read; its files are kept under other names. */
  replaceLost(workspaces: readonly AgentWorkspace[]): void;
  /** True while somebody else owns the workspaces. */
  isReadOnly(): boolean;
  /** For work that must not even begin then. */
  assertWritable(): void;
}

interface WorkspaceListOptions {
  path: string;
  /** Some work on the disk must have been named by a list: a missing one is a lost one. */
  hasHistory(): boolean;
  /** Once in each run, before anybody works there: what lies in the folder of a workspace comes to its place. */
  settleFolder(workspace: AgentWorkspace): void;
  /** Brings the folder of a workspace up from an older version of the list. */
  migrateFolder(workspace: AgentWorkspace, fromVersion: number): void;
}

interface AgentWorkspaceIndex {
  version: number;
  workspaces: readonly AgentWorkspace[];
}

const VERSION = 4;

export function createWorkspaceList(options: WorkspaceListOptions): WorkspaceList {
  const { path } = options;
  const file = createJsonDocument<AgentWorkspaceIndex>({
    path,
    isRebuilt: true,
    initial: () => ({ version: VERSION, workspaces: [] }),
    parse: parseIndex,
  });
  let areSettled = false;
  let cached: { index: AgentWorkspaceIndex; stamp: string | undefined } | undefined;

  function readIndex(): AgentWorkspaceIndex {
    if (cached?.stamp && cached.stamp === stampOfMoment(path)) return cached.index;
    const { state, value: index } = file.read();
    if (state === "damaged") throw new Error(`工作区索引损坏且无可用备份，已阻止覆盖，请先恢复: ${path}`);
    if (state === "missing" && options.hasHistory()) {
      throw new Error(`工作区索引缺失，但历史数据仍存在，已阻止覆盖，请恢复索引: ${path}`);
    }
    cached = { index, stamp: fileStamp(path) };
    if (isAway(path)) return index;
    if (index.version < VERSION) migrate(index);
    if (!areSettled) {
      areSettled = true;
      index.workspaces.forEach(options.settleFolder);
    }
    return index;
  }

  function migrate({ version, workspaces }: AgentWorkspaceIndex): void {
    try {
      for (const workspace of workspaces) options.migrateFolder(workspace, version);
      store({ version: VERSION, workspaces });
      console.info(`[Agent 工作区] 索引已迁移: v${version} → v${VERSION}`);
    } catch (error) {
      console.error("[Agent 工作区] 索引迁移失败，本次使用内存中的归一化结果:", error);
    }
  }

  const assertWritable = () => assertHere(path);

  function store(index: AgentWorkspaceIndex): void {
    assertWritable();
    cached = undefined;
    try {
      file.write(index);
    } catch (cause) {
      console.error("[Agent 工作区] 写入索引文件失败:", cause);
      throw new Error("写入 Agent 工作区索引失败", { cause });
    }
  }

  return {
    read: () => readIndex().workspaces,
    write: (workspaces) => store({ version: Math.max(VERSION, readIndex().version), workspaces }),
    left: () => [...leftRecords([`${path}.bak`, path], isWorkspace).values()],
    replaceLost: (workspaces) => store({ version: VERSION, workspaces }),
    isReadOnly: () => isAway(path),
    assertWritable,
  };
}

const isWorkspace = (value: object): value is AgentWorkspace =>
  ["id", "name", "slug"].every((field) => typeof (value as Partial<Record<string, unknown>>)[field] === "string");

function parseIndex(stored: unknown): AgentWorkspaceIndex {
  if (!isRecord(stored) || !Array.isArray(stored.workspaces)) throw new Error("no workspace list");
  return {
    version: Number.isFinite(stored.version) ? (stored.version as number) : 1,
    workspaces: (stored.workspaces as unknown[])
      .filter(isRecord)
      .map((entry) => normalizeWorkspace(entry as unknown as AgentWorkspace)),
  };
}

/** The root path decides how a workspace is stored. One that has lost it stays a project, and keeps all it has. */
function normalizeWorkspace({ rootPath, degradedFromProject, ...entry }: AgentWorkspace): AgentWorkspace {
  const label = entry.slug || entry.id || "(unknown)";
  const workspace = { ...entry, type: entry.type || "personal" };
  if (typeof rootPath === "string" && isAbsolute(rootPath)) {
    if (entry.storageMode !== "project") {
      console.warn(`[Agent 工作区] 索引条目有 rootPath 但 storageMode 缺失/非法，已按 project 处理: ${label}`);
    }
    return { ...workspace, storageMode: "project", rootPath };
  }
  if (entry.storageMode === "project" || degradedFromProject === true) {
    console.warn(`[Agent 工作区] 索引条目为 project 但 rootPath 缺失/非绝对，已标记降级（会话与磁盘均保留）: ${label}`);
    return { ...workspace, storageMode: "project", degradedFromProject: true };
  }
  if (rootPath !== undefined) console.warn(`[Agent 工作区] 索引条目存储模式无效，已按 managed 处理: ${label}`);
  return { ...workspace, storageMode: "managed" };
}
