/** Where a workspace's Skill came from, and its lasting id: a small file of ours in its folder. */
import { createHash, randomUUID } from "node:crypto";
import { basename, join } from "node:path";
import { isRecord } from "@riziro/shared";
import type { GlobalSkillType, SkillDisabledReason, SkillOrigin } from "@riziro/shared/skills";
import { atomicWriteFileSync, errorCode, readPlainFileSync } from "../files";
import { SOURCE_MARK_FILE } from "./content-hash";
import { stampIn, type FolderLook } from "./folder-look";

export interface SkillSourceMark extends SkillOrigin {
  workspaceSkillId?: string;
  scope?: "workspace";
  replacementForSkillId?: string;
  overrideReason?: SkillDisabledReason;
  sourceStatus?: string;
  /** Why the migration left it as it is, for people. */
  migrationReason?: string;
  /** Of copies that were made before there were global Skills. */
  sourceKind?: string;
  masterSlug?: string;
  /** Of one that was imported from another workspace. */
  sourceWorkspaceSlug?: string;
  sourceWorkspaceName?: string;
  importedAt?: string;
  /** Of its files, as they came from there. */
  importedHash?: string;
}

export type IdentifiedSkillMark = SkillSourceMark & { workspaceSkillId: string };

const LARGEST_BYTES = 64 * 1024;

/** Undefined when there is none. Throws for one that cannot be read: nothing may be written over it. */
export function readSourceMark(skillDir: string): SkillSourceMark | undefined {
  const path = join(skillDir, SOURCE_MARK_FILE);
  let text: string;
  try {
    text = readPlainFileSync(path, LARGEST_BYTES).toString();
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
  // Torn by a power cut, it has lost nothing that cannot be made again.
  if (/^[\s\0]*$/.test(text)) return undefined;
  try {
    const stored: unknown = JSON.parse(text);
    if (isRecord(stored)) return textsOf(stored);
  } catch {
    // said below
  }
  throw new Error(`Skill 的来源记录已损坏: ${path}`);
}

/** All of its fields are texts. */
const textsOf = (stored: Record<string, unknown>): SkillSourceMark =>
  Object.fromEntries(Object.entries(stored).filter(([, value]) => typeof value === "string" && value !== ""));

export function writeSourceMark(skillDir: string, mark: SkillSourceMark): void {
  atomicWriteFileSync(join(skillDir, SOURCE_MARK_FILE), `${JSON.stringify(mark, null, 2)}\n`);
}

const identified = new Map<string, { stamp: string | undefined; mark: IdentifiedSkillMark }>();

/**
 * The mark with its id, read again only when it has changed. Nothing is written: a project's Skills are only looked at
 * here, and each of its clones would have another id. So one without an id is known by its folder's name.
 */
export function identifySkill(skillDir: string, look?: FolderLook): IdentifiedSkillMark {
  const stamp = stampIn(skillDir, SOURCE_MARK_FILE, look);
  const known = identified.get(skillDir);
  if (known && known.stamp === stamp) return known.mark;
  const mark = {
    scope: "workspace",
    workspaceSkillId: idOfName(basename(skillDir)),
    ...readableMark(skillDir),
  } as const;
  identified.set(skillDir, { stamp, mark });
  return mark;
}

/** A Skill with a damaged mark is listed like any other. */
function readableMark(skillDir: string): SkillSourceMark | undefined {
  try {
    return readSourceMark(skillDir);
  } catch (error) {
    console.warn(`[Skill] 无法读取来源记录: ${skillDir}`, error);
    return undefined;
  }
}

function idOfName(name: string): string {
  const [, ...groups] = /^(.{8})(.{4})(.{4})(.{4})(.{12})/.exec(createHash("sha256").update(name).digest("hex"))!;
  return groups.join("-");
}

/** A mark of a copy that was just made of a global Skill, and stands in for it. */
export function markOfCopy(source: { skillId: string; type: GlobalSkillType; version: string }): IdentifiedSkillMark {
  return {
    workspaceSkillId: randomUUID(),
    sourceSkillId: source.skillId,
    sourceSkillType: source.type,
    sourceVersion: source.version,
    copiedAt: new Date().toISOString(),
    scope: "workspace",
    replacementForSkillId: source.skillId,
    overrideReason: "replaced-by-workspace-copy",
  };
}
