/** The default Skills as earlier versions kept them: their history can still be looked at. */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { isReplacementName } from "@riziro/storage/files";
import {
  describeSkill,
  isSkillFolder,
  parseSkillVersion,
  resolveInsideDirectory,
  SKILL_FILE,
} from "@riziro/storage/skills";
import type { SkillStore } from "./store";

export function registerMasterSkillHandlers(messages: PageMessages, store: SkillStore): void {
  const { defaultSkillsDir, defaultSkillsHistoryDir } = store.ports.layout;
  // Saving and rolling back stay registered, so that a page that still asks gets this explanation
  // as the error.
  const refuse = () => {
    throw new Error("旧元 Skill 写接口已停用，请通过全局 Skill 体系复制后编辑");
  };
  // The slug comes from the page, so it is resolved against the directory before the file name is
  // added. Throws when there is no SKILL.md.
  messages.handle("skill-master:read", (_, slug) =>
    readFileSync(join(resolveInsideDirectory(defaultSkillsDir, slug, "Skill slug"), SKILL_FILE), "utf8"),
  );
  messages.handle("skill-master:save", refuse);
  messages.handle("skill-master:rollback", refuse);
  // `createdAt` is when the snapshot's folder was last modified. The list keeps the order in which
  // the directory is read, unsorted.
  messages.handle("skill-master:list-history", (_, slug) =>
    skillFoldersIn(resolveInsideDirectory(defaultSkillsHistoryDir, slug, "Skill slug")).map((path) => ({
      snapshotId: describeSkill(path).slug,
      version: parseSkillVersion(path),
      createdAt: statSync(path).mtime.toISOString(),
    })),
  );
}

/**
 * A folder that does not exist gives an empty list, so a Skill without history is no error.
 */
function skillFoldersIn(folder: string): string[] {
  const isThere = statSync(folder, { throwIfNoEntry: false })?.isDirectory();
  return (isThere ? readdirSync(folder) : [])
    .filter((name) => !isReplacementName(name))
    .map((name) => join(folder, name))
    .filter(isSkillFolder);
}
