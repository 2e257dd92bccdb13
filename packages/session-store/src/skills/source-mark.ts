/** Where a workspace's Skill came from, and its lasting id: a small file of ours in its folder. */
import { createHash, randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@riziro/shared";
import type { GlobalSkillType, SkillDisabledReason, SkillOrigin } from "@riziro/shared/skills";
import { assertPlainFile, atomicWriteFileSync, errorCode, fileStamp } from "../files";
import { SOURCE_MARK_FILE } from "./content-hash";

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
    assertPlainFile(path, LARGEST_BYTES);
    text = readFileSync(path, "utf8");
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

const identified = new Map<string, { stamp: string; mark: IdentifiedSkillMark }>();

/** The mark with its id, read again only when it has changed. */
export function identifySkill(skillDir: string): IdentifiedSkillMark {
  const path = join(skillDir, SOURCE_MARK_FILE);
  const known = identified.get(skillDir);
  if (known && known.stamp === fileStamp(path)) return known.mark;
  const mark = readOrAssign(skillDir);
  const stamp = fileStamp(path);
  if (stamp) identified.set(skillDir, { stamp, mark });
  return mark;
}

/**
 * A Skill that has no id gets one now. Where nothing can be written, or the mark is damaged, the place stands for it:
 * such a Skill is listed like any other.
 */
function readOrAssign(skillDir: string): IdentifiedSkillMark {
  try {
    const mark = readSourceMark(skillDir);
    if (mark?.workspaceSkillId) return { ...mark, workspaceSkillId: mark.workspaceSkillId };
    const identified = { scope: "workspace", ...mark, workspaceSkillId: randomUUID() } as const;
    if (mark) writeSourceMark(skillDir, identified);
    // Not flushed: two hundred new Skills would hold up everything else, and a lost id is replaced.
    else writeFileSync(join(skillDir, SOURCE_MARK_FILE), JSON.stringify(identified, null, 2), { mode: 0o600 });
    return identified;
  } catch (error) {
    console.warn(`[Skill] 无法读取或写入来源记录: ${skillDir}`, error);
    const [, ...groups] = /^(.{8})(.{4})(.{4})(.{4})(.{12})/.exec(createHash("sha256").update(skillDir).digest("hex"))!;
    return { scope: "workspace", workspaceSkillId: groups.join("-") };
  }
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
