/** The text of a Skill, its SKILL.md. */
import { join } from "node:path";
import { describeSkill, patchSkillManifest, readSkillText, SKILL_FILE } from "@riziro/storage/skills";
import {
  isNewerSkillVersion,
  nextSkillVersion,
  parseFrontmatterFields,
  patchSkillMdFrontmatter,
  type SkillFrontmatter,
} from "@riziro/shared/skills";
import { writeTextFile } from "../memory/text-files";

/** As it is: whoever writes it may have left out the lines at the top. */
export function writeSkillText(folder: string, content: string): Promise<void> {
  return writeTextFile(join(folder, SKILL_FILE), content);
}

/** A Skill's card has the first word on who it is, and must not keep what the person has just said anew in the text. */
export function letTextSpeak(folder: string, before: SkillFrontmatter): void {
  const { manifest, issues } = describeSkill(folder);
  if (!manifest || issues.some(({ severity }) => severity === "error")) return;
  const now = parseFrontmatterFields(readSkillText(folder));
  const isRenewed = (key: "name" | "description" | "version") =>
    manifest[key] !== undefined && now[key] !== undefined && now[key] !== before[key];
  const patch = {
    ...(isRenewed("name") && { name: null }),
    ...(isRenewed("description") && { description: null }),
    // A version never falls: others would see nothing new.
    ...(isRenewed("version") && {
      version: isNewerSkillVersion(now.version!, manifest.version!) ? null : nextSkillVersion(manifest.version!),
    }),
  };
  if (Object.keys(patch).length > 0) patchSkillManifest(folder, patch);
}

/** A changed text that names a version gets the next one: by that others see that there is something new. */
export async function reviseSkillText(folder: string, content: string): Promise<void> {
  const former = readSkillText(folder);
  const [before, given] = [former, content].map((text) => parseFrontmatterFields(text).version);
  const isRaised = !before || !given || content === former || isNewerSkillVersion(given, before);
  await writeSkillText(
    folder,
    isRaised ? content : patchSkillMdFrontmatter(content, { version: nextSkillVersion(before) }),
  );
  letTextSpeak(folder, parseFrontmatterFields(former));
}

/** For a change of its other files. */
export async function raiseSkillVersion(folder: string): Promise<void> {
  const text = readSkillText(folder);
  const before = parseFrontmatterFields(text);
  if (!before.version) return;
  await writeSkillText(folder, patchSkillMdFrontmatter(text, { version: nextSkillVersion(before.version) }));
  letTextSpeak(folder, before);
}
