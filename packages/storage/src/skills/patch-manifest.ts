import { lstatSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@riziro/shared";
import {
  SKILL_MANIFEST_GROUPS,
  SKILL_MANIFEST_SCHEMA_VERSION,
  validateSkillManifest,
  type SkillManifest,
  type SkillManifestIssue,
} from "@riziro/shared/skills";
import { atomicWriteFileSync } from "../files";
import { readManifestText, SKILL_MANIFEST_FILE } from "./skill-files";

interface SkillManifestPatchResult {
  path: string;
  /** Nothing was left that the card would say, so there is none any more. */
  removed: boolean;
  manifest?: SkillManifest;
  /** Warnings; errors refuse the patch. */
  issues: SkillManifestIssue[];
}

type JsonRecord = Readonly<Record<string, unknown>>;

/**
 * Changes single fields of a Skill's card: absent ones stay, null or an empty text removes one, groups are merged key
 * by key. A card that cannot be read, or would be wrong afterwards, is left as it is.
 */
export function patchSkillManifest(skillDir: string, patch: JsonRecord): SkillManifestPatchResult {
  const path = join(skillDir, SKILL_MANIFEST_FILE);
  const stored = readSkillManifestForPatch(path);
  const changed = { ...merge(stored, patch), schemaVersion: SKILL_MANIFEST_SCHEMA_VERSION };

  const { manifest, issues } = validateSkillManifest(changed);
  const errors = issues.filter(({ severity }) => severity === "error");
  if (errors.length > 0 || !manifest) {
    throw new Error(`SKILL.json 校验未通过：${errors.map(({ message }) => message).join("；") || "内容不可用"}`);
  }
  if (saysNothing(changed) && !saysNothing(stored)) {
    rmSync(path, { force: true });
    return { path, removed: true, issues };
  }
  // No spares beside it: whatever lies in the folder counts as content of the Skill.
  atomicWriteFileSync(path, `${JSON.stringify(changed, null, 2)}\n`);
  return { path, removed: false, manifest, issues };
}

/** The card as it is stored, also with fields that this version does not know. */
function readSkillManifestForPatch(path: string): JsonRecord {
  if (!lstatSync(path, { throwIfNoEntry: false })) return {};
  const text = readManifestText(path);
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    throw new Error("SKILL.json 不是合法 JSON，已拒绝覆盖；请先修复或删除该文件");
  }
  if (!isRecord(stored)) throw new Error("SKILL.json 顶层应为对象，已拒绝覆盖");
  return stored;
}

function merge(stored: JsonRecord, patch: JsonRecord): JsonRecord {
  const fields = new Map(Object.entries(stored));
  for (const [key, value] of Object.entries(patch)) {
    const isGroup = SKILL_MANIFEST_GROUPS.some((group) => group === key);
    if (value === undefined || (isGroup && value !== null && !isRecord(value))) continue;
    if (isGroup && isRecord(value)) {
      const group = fields.get(key);
      const merged = mergeDeeply(isRecord(group) ? group : {}, value);
      if (Object.keys(merged).length > 0) fields.set(key, merged);
      else fields.delete(key);
    } else if (value === null || value === "") {
      fields.delete(key);
    } else {
      fields.set(key, value);
    }
  }
  return Object.fromEntries(fields);
}

function mergeDeeply(stored: JsonRecord, patch: JsonRecord): JsonRecord {
  const fields = new Map(Object.entries(stored));
  for (const [key, value] of Object.entries(patch)) {
    const before = fields.get(key);
    if (value === undefined) continue;
    if (value === null || value === "") fields.delete(key);
    else fields.set(key, isRecord(value) && isRecord(before) ? mergeDeeply(before, value) : value);
  }
  return Object.fromEntries(fields);
}

/** The card of a Skill that was only just given one. It is kept until something was said and taken back. */
function saysNothing(card: JsonRecord): boolean {
  return card.schemaVersion === SKILL_MANIFEST_SCHEMA_VERSION && Object.keys(card).length === 1;
}

export const EMPTY_CARD = `${JSON.stringify({ schemaVersion: SKILL_MANIFEST_SCHEMA_VERSION }, null, 2)}\n`;

/** So that there is a card to fill in. One that is there stays. */
export function writeInitialCard(skillDir: string): void {
  const path = join(skillDir, SKILL_MANIFEST_FILE);
  if (lstatSync(path, { throwIfNoEntry: false })) return;
  atomicWriteFileSync(path, EMPTY_CARD);
}
