/** The text of a Skill, its SKILL.md. */
import { join } from "node:path";
import { SKILL_FILE } from "@riziro/session-store/skills";
import { writeTextFile } from "../memory/text-files";

/** As it is: whoever writes it may have left out the lines at the top. */
export function writeSkillText(folder: string, content: string): Promise<void> {
  return writeTextFile(join(folder, SKILL_FILE), content);
}
