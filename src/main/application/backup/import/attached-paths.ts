/** What workspaces and sessions had attached from elsewhere on the other computer, and where that lies here. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@riziro/shared";
import type { BackupImportPreview, BackupManifest } from "@riziro/shared/messages";
import type { BackupPorts } from "../ports";
import { readJson } from "./read-json";

const isPath = (value: unknown): value is string => typeof value === "string" && value.length <= 4096;

export const attachedPathsIn = (record: unknown, list: "attachedDirectories" | "attachedFiles"): string[] => {
  const paths = isRecord(record) ? record[list] : undefined;
  return Array.isArray(paths) ? paths.filter(isPath) : [];
};

/** What lay under the home folder there is looked for under the one here. */
function placeHere(path: string, homeDir: string, sourceHomeDir: string): { suggested?: string; exists: boolean } {
  const rest = sourceHomeDir && path.startsWith(sourceHomeDir) ? path.slice(sourceHomeDir.length) : undefined;
  const isMoved = rest !== undefined && /^([\\/]|$)/.test(rest);
  const moved = isMoved ? join(homeDir, rest.replaceAll("\\", "/")) : undefined;
  if (moved !== undefined && (existsSync(moved) || !existsSync(path))) {
    return { suggested: moved, exists: existsSync(moved) };
  }
  return { exists: existsSync(path) };
}

/** Where each session worked on the other computer, by its id. */
export const WORK_FOLDERS = "sessions/work-folders.json";

/** The session that comes along with this folder of its own, and so decides where that lies here. */
export function ownerOfFolder({ sessions }: BackupPorts, workFolders: unknown, path: string): string | undefined {
  const id = path.split(/[\\/]/).at(-1)!;
  return isRecord(workFolders) && workFolders[id] === path && !sessions.getSession(id) ? id : undefined;
}

export async function checkAttachedPaths(
  ports: BackupPorts,
  folder: string,
  { sourceHomeDir }: BackupManifest,
  prefixes: readonly string[],
): Promise<BackupImportPreview["pathCheckResults"]> {
  const configs = await Promise.all(prefixes.map((one) => readJson(join(folder, one, "config/workspace-config.json"))));
  const index = await readJson(join(folder, "sessions/agent-sessions-index.json"));
  const records: unknown[] = isRecord(index) && Array.isArray(index["sessions"]) ? index["sessions"] : [];
  const workFolders = await readJson(join(folder, WORK_FOLDERS));
  const ofSessions = records.flatMap((one) => attachedPathsIn(one, "attachedDirectories"));
  const paths = [
    ...configs.flatMap((one) => attachedPathsIn(one, "attachedDirectories")),
    ...ofSessions.filter((path) => !ownerOfFolder(ports, workFolders, path)),
    ...[...configs, ...records].flatMap((one) => attachedPathsIn(one, "attachedFiles")),
  ];
  return [...new Set(paths)].map((path) => ({ path, ...placeHere(path, ports.homeDir, sourceHomeDir) }));
}

/** Where an attached path is now; nowhere when it is dropped, or not on this computer. Others attach nothing unasked. */
export function pathMapper(
  mappings: unknown,
  homeDir: string,
  { mode, sourceHomeDir }: BackupManifest,
  warn: (text: string) => void,
) {
  const chosen = isRecord(mappings) ? mappings : {};
  return (path: string): string[] => {
    const mapped = Object.hasOwn(chosen, path) ? chosen[path] : undefined;
    if (typeof mapped === "string") {
      if (existsSync(mapped)) return [mapped];
      warn(`没能附加 ${mapped}: 这台电脑上没有它`);
      return [];
    }
    if (mapped === null || mode === "share") return [];
    const { suggested = path, exists } = placeHere(path, homeDir, sourceHomeDir);
    return exists ? [suggested] : [];
  };
}
