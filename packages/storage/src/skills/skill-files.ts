/** Reads what a Skill's folder says about the Skill. Nothing in a folder of the user's can make this throw. */
import { lstatSync, readFileSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { messageOf } from "@riziro/shared";
import {
  parseFrontmatterFields,
  resolveSkillIdentity,
  validateSkillManifest,
  type SkillFrontmatter,
  type SkillIdentity,
  type SkillManifest,
  type SkillManifestIssue,
} from "@riziro/shared/skills";
import { withoutMark } from "@riziro/shared/text-encoding";
import { PathOutsideError, readPlainFileSync, resolveInside } from "../files";
import { stampIn, type FolderLook } from "./folder-look";

export const SKILL_FILE = "SKILL.md";
export const SKILL_MANIFEST_FILE = "SKILL.json";
const MAXIMUM_MANIFEST_BYTES = 64 * 1024;
const MAXIMUM_TEXT_BYTES = 10 * 1024 * 1024;

interface SkillManifestReading {
  /** Only when the card can be used. */
  manifest?: SkillManifest;
  issues: SkillManifestIssue[];
  present: boolean;
}

export function readSkillManifest(skillDir: string): SkillManifestReading {
  const manifestPath = join(skillDir, SKILL_MANIFEST_FILE);
  if (!lstatSync(manifestPath, { throwIfNoEntry: false })) return { issues: [], present: false };
  try {
    return { ...validateSkillManifest(JSON.parse(readManifestText(manifestPath))), present: true };
  } catch (error) {
    const { code, message } =
      error instanceof ManifestRefusal
        ? error
        : { code: "unreadable", message: `SKILL.json 无法解析: ${messageOf(error)}` };
    return { issues: [{ code, severity: "error", field: SKILL_MANIFEST_FILE, message }], present: true };
  }
}

class ManifestRefusal extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** A link could show a file of somebody else's as the card. */
export function readManifestText(manifestPath: string): string {
  let path: string;
  try {
    path = resolveInside(dirname(manifestPath), manifestPath);
  } catch (error) {
    if (error instanceof PathOutsideError) throw new ManifestRefusal("unsafe-path", "SKILL.json 越出 Skill 目录");
    throw error;
  }
  const found = statSync(path);
  // The host would stand still for ever in front of a pipe.
  if (!found.isFile()) throw new ManifestRefusal("unreadable", "SKILL.json 不是普通文件");
  if (found.size > MAXIMUM_MANIFEST_BYTES) {
    throw new ManifestRefusal("too-large", `SKILL.json 超过 ${MAXIMUM_MANIFEST_BYTES} 字节`);
  }
  return withoutMark(readFileSync(path, "utf8"));
}

export function parseSkillMdFrontmatter(skillDir: string): SkillFrontmatter {
  try {
    return parseFrontmatterFields(readSkillText(skillDir));
  } catch {
    return {};
  }
}

/** A link could show a file of somebody else's as the Skill's text, and a pipe would never end. */
export const readSkillText = (skillDir: string): string =>
  readPlainFileSync(join(skillDir, SKILL_FILE), MAXIMUM_TEXT_BYTES).toString();

/** A folder without a text of its own is no Skill, and neither is a link. */
export const isSkillFolder = (path: string): boolean =>
  lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true && hasSkillText(path);

/** For what is known to be a folder. */
export const hasSkillText = (folder: string): boolean =>
  lstatSync(join(folder, SKILL_FILE), { throwIfNoEntry: false })?.isFile() === true;

export interface SkillDescriptor extends SkillIdentity {
  manifest?: SkillManifest;
  issues: SkillManifestIssue[];
  hasManifest: boolean;
  frontmatter: SkillFrontmatter;
}

const described = new Map<string, { stamp: string; descriptor: SkillDescriptor }>();

/** Who the Skill is, and what its files say of it. Read again only when one of them has changed. */
export function describeSkill(skillDir: string, look?: FolderLook): SkillDescriptor {
  const stamp = [SKILL_FILE, SKILL_MANIFEST_FILE].map((name) => stampIn(skillDir, name, look)).join();
  const known = described.get(skillDir);
  if (known?.stamp === stamp) return known.descriptor;
  const { manifest, issues, present } = readSkillManifest(skillDir);
  const frontmatter = parseSkillMdFrontmatter(skillDir);
  const identity = resolveSkillIdentity({ dirName: basename(skillDir), manifest, frontmatter });
  const descriptor = { ...identity, ...(manifest && { manifest }), issues, hasManifest: present, frontmatter };
  described.set(skillDir, { stamp, descriptor });
  return descriptor;
}

export const parseSkillVersion = (skillDir: string): string => describeSkill(skillDir).version;
