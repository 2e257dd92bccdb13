/** `.riziro/riziro.json` says that a folder is a project. One that cannot be understood is never written over. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync, readPlainFileSync } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { PROJECT_FOLDER, projectPath } from "../log-files";
import { ProjectWorkspaceError } from "./error";

/** Fields that we do not know are carried along. */
export type ProjectManifest = Record<string, unknown>;

const VERSION = 1;
const SCHEMA = `riziro.project/${VERSION}`;
const FILE = "riziro.json";
/** Meant to be committed, and read by everybody who has the project. */
const SHARED_FILE_MODE = 0o644;
export const LARGEST_SHARED_FILE = 2 ** 20;

/** The manifest's `sessionLayout`: all sessions lie in the project. With 1, an earlier version kept some elsewhere. */
export const PROJECT_LAYOUT = 2;

export function readProjectManifest(root: string): ProjectManifest | undefined {
  const path = join(root, PROJECT_FOLDER, FILE);
  const invalid = (fault: string, cause?: unknown) =>
    new ProjectWorkspaceError("manifest-invalid", `项目清单${fault}，已停止以避免覆盖：${path}`, { cause });
  let text: string;
  try {
    // A folder that is about to become a project may hold nothing at all.
    if (!existsSync(join(root, PROJECT_FOLDER)) || !existsSync(projectPath(root, FILE))) return undefined;
    text = readPlainFileSync(path, LARGEST_SHARED_FILE).toString().trim();
  } catch (error) {
    throw invalid("不可读", error);
  }
  let stored: unknown;
  try {
    stored = JSON.parse(text || "{}");
  } catch (error) {
    throw invalid("格式损坏", error);
  }
  if (!isRecord(stored)) throw invalid("不是对象");
  return stored;
}

/** The warning for a manifest that must stay as it is. One without a schema was begun by hand, and is completed. */
export function whyReadOnly({ schema = SCHEMA }: ProjectManifest = {}): string | undefined {
  if (schema === SCHEMA) return undefined;
  const shown = typeof schema === "string" ? schema : JSON.stringify(schema);
  return Number(/^riziro\.project\/(\d+)$/.exec(shown)?.[1]) > VERSION
    ? `项目清单 schema 版本较新（${shown}），已只读打开，未改写 riziro.json；请升级 Riziro`
    : `项目清单 schema 无法识别（${shown}），已只读打开，未改写 riziro.json`;
}

export const textIn = (value: unknown) => (typeof value === "string" && value.trim()) || undefined;

export function completeManifest(root: string, old: ProjectManifest | undefined, name: string, version: string): void {
  const manifest = {
    ...old,
    schema: SCHEMA,
    name: textIn(old?.name) ?? name,
    createdAt: textIn(old?.createdAt) ?? new Date().toISOString(),
    riziroVersion: textIn(old?.riziroVersion) ?? version,
    ...(!old && { sessionLayout: PROJECT_LAYOUT }),
  };
  if (JSON.stringify(manifest) !== JSON.stringify(old)) write(root, manifest);
}

export function markProjectSessionLayout(root: string): void {
  const manifest = readProjectManifest(root);
  if (!manifest || manifest.sessionLayout === PROJECT_LAYOUT || whyReadOnly(manifest)) return;
  try {
    write(root, { ...manifest, sessionLayout: PROJECT_LAYOUT });
  } catch (error) {
    console.warn(`[Agent 工作区] 写入项目会话布局标记失败 (${root}):`, error);
  }
}

function write(root: string, manifest: ProjectManifest): void {
  atomicWriteFileSync(projectPath(root, FILE), `${JSON.stringify(manifest, null, 2)}\n`, SHARED_FILE_MODE);
}
