/** The text of a Skill, its SKILL.md. */
import { join } from "node:path";
import { readSkillText, SKILL_FILE } from "@riziro/session-store/skills";
import {
  isNewerSkillVersion,
  nextSkillVersion,
  parseFrontmatterFields,
  patchSkillMdFrontmatter,
} from "@riziro/shared/skills";
import { writeTextFile } from "../memory/text-files";

/** As it is: whoever writes it may have left out the lines at the top. */
export function writeSkillText(folder: string, content: string): Promise<void> {
  return writeTextFile(join(folder, SKILL_FILE), content);
}

/** A changed text that names a version gets the next one: by that others see that there is something new. */
export function reviseSkillText(folder: string, content: string): Promise<void> {
  const former = readSkillText(folder);
  const [before, given] = [former, content].map((text) => parseFrontmatterFields(text).version);
  const isRaised = !before || !given || content === former || isNewerSkillVersion(given, before);
  return writeSkillText(
    folder,
    isRaised ? content : patchSkillMdFrontmatter(content, { version: nextSkillVersion(before) }),
  );
}
