/** Reads what a Skill's folder says about the Skill. Nothing in a folder of the user's can make this throw. */
import { lstatSync, readFileSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import {
  parseFrontmatterFields,
  resolveSkillIdentity,
  validateSkillManifest,
  type SkillFrontmatter,
  type SkillManifest,
  type SkillManifestIssue,
} from "@riziro/shared/skills";
import { PathOutsideError, resolveInside } from "../files";

export const SKILL_MANIFEST_FILE = "SKILL.json";
const MAXIMUM_MANIFEST_BYTES = 64 * 1024;

export interface SkillManifestReading {
  /** Only when the card can be used. */
  manifest?: SkillManifest;
  issues: SkillManifestIssue[];
  present: boolean;
}

export function readSkillManifest(skillDir: string): SkillManifestReading {
  const manifestPath = join(skillDir, SKILL_MANIFEST_FILE);
  // `lstatSync` does not follow links, so a link that leads nowhere counts as present and is
  // reported as an issue, not taken for a missing card.
  if (!lstatSync(manifestPath, { throwIfNoEntry: false })) return { issues: [], present: false };
  try {
    return { ...validateSkillManifest(JSON.parse(readManifestText(manifestPath))), present: true };
  } catch (error) {
    // A refusal brings its own code. Everything else, broken JSON for example, becomes
    // "unreadable".
    const { code, message } =
      error instanceof ManifestRefusal
        ? error
        : { code: "unreadable", message: `SKILL.json 无法解析: ${error instanceof Error ? error.message : error}` };
    return { issues: [{ code, severity: "error", field: SKILL_MANIFEST_FILE, message }], present: true };
  }
}

/**
 * Carries the code that `readSkillManifest` puts into the issue, beside the message for people.
 */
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
  // Measured before reading, so that a huge file is never loaded. 65536 bytes still pass, 65537
  // are refused.
  if (statSync(path).size > MAXIMUM_MANIFEST_BYTES) {
    throw new ManifestRefusal("too-large", `SKILL.json 超过 ${MAXIMUM_MANIFEST_BYTES} 字节`);
  }
  return readFileSync(path, "utf8");
}

/**
 * A SKILL.md that is missing or cannot be read gives no fields, so callers need no case of their
 * own for it.
 */
export function parseSkillMdFrontmatter(skillDir: string): SkillFrontmatter {
  try {
    return parseFrontmatterFields(readFileSync(join(skillDir, "SKILL.md"), "utf8"));
  } catch {
    return {};
  }
}

/**
 * The card, the fields of SKILL.md and the folder's name all go to `resolveSkillIdentity`, which
 * settles the version. A card that cannot be used arrives there as undefined; its issues are
 * dropped here.
 */
export function parseSkillVersion(skillDir: string): string {
  const { manifest } = readSkillManifest(skillDir);
  return resolveSkillIdentity({ dirName: basename(skillDir), manifest, frontmatter: parseSkillMdFrontmatter(skillDir) })
    .version;
}
