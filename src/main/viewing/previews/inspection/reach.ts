/** Which files an agent may have shown to itself or to the person. Only real paths are ever compared. */
import { readdir, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { isWithin, realPathOf, writtenPath } from "@riziro/storage/files";

export interface AgentPlace {
  sessionId: string;
  /** Where the agent works; empty when its session has no folder. */
  cwd: string;
  /** Folders, and single files, that it may read beside that. */
  allowedRoots: readonly string[];
}

interface AgentReach {
  /** Those of the roots that exist, the working folder first. */
  roots: string[];
  /** Inside a root, and neither the system's own nor a key or sign-in. */
  holds(real: string): boolean;
}

export type SafetyCheck = () => Promise<(real: string) => boolean>;

export const NOT_AUTHORIZED = "文件不在当前 Agent 已授权的目录内";
export const NOT_A_FILE = "预览路径必须指向普通文件";

/** Undefined for what does not exist. */
export const existing = async (path: string): Promise<string | undefined> =>
  stat(path).then(
    () => realPathOf(path),
    () => undefined,
  );

export async function reachOf({ cwd, allowedRoots }: AgentPlace, safetyCheck: SafetyCheck): Promise<AgentReach> {
  const named = [cwd, ...allowedRoots].filter((root) => root.trim());
  const [isSafe, found] = await Promise.all([safetyCheck(), Promise.all(named.map(existing))]);
  const roots = [...new Set(found.filter((root) => root !== undefined))];
  return { roots, holds: (real) => roots.some((root) => isWithin(root, real)) && isSafe(real) };
}

/** What the person is to be shown must be named exactly. What it throws is a sentence for the model. */
export async function authorizedFile(
  filePath: string,
  place: AgentPlace,
  safetyCheck: SafetyCheck,
): Promise<{ real: string; basePaths: string[] }> {
  const wanted = filePath.trim();
  if (!wanted) throw new Error("filePath 必须是非空字符串");
  if (!place.cwd.trim()) throw new Error("当前会话没有可用的 Agent 工作目录");
  const path = writtenPath(place.cwd, wanted);
  const file = await stat(path);
  if (!file.isFile()) throw new Error(NOT_A_FILE);
  const [real, reach] = await Promise.all([realPathOf(path), reachOf(place, safetyCheck)]);
  if (!reach.holds(real)) throw new Error(NOT_AUTHORIZED);
  const isFolder = await Promise.all(reach.roots.map(async (root) => (await stat(root)).isDirectory()));
  return { real, basePaths: reach.roots.filter((_, index) => isFolder[index]) };
}

const MOST_FOLDERS = 5_000;

/** Models mistype paths. Undefined unless exactly one file below the working folder has the name. */
export async function onlyFileNamed(path: string, cwd: string): Promise<string | undefined> {
  const name = basename(path);
  const found: string[] = [];
  const folders = new Set([await realPathOf(cwd)]);
  for (const folder of folders) {
    if (folders.size > MOST_FOLDERS) return undefined;
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (entry.isFile() && entry.name === name) found.push(join(folder, entry.name));
      const isWork = entry.name !== "node_modules" && !entry.name.startsWith(".");
      if (entry.isDirectory() && isWork) folders.add(join(folder, entry.name));
    }
    if (found.length > 1) return undefined;
  }
  return found[0];
}
