/** An older Core still lets people change the Skills that it brought along, and keeps what each was before. */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { ConfigLayout } from "@riziro/storage/root";
import { copyFolder } from "../testing/copy-folder";

/**
 * Reads, saves and rolls back the SKILL.md of a Skill, which lies in a folder named by its slug.
 * Both writing methods copy the whole folder into the history first, under a name such as
 * `before-1700000000000`, so a rollback can itself be rolled back. Nothing is held in memory
 * between calls.
 */
export function createMasterSkills({ defaultSkillsDir, defaultSkillsHistoryDir }: ConfigLayout) {
  const folderOf = (slug: string) => path.join(defaultSkillsDir, slug);
  const snapshotOf = (slug: string, id: string) => path.join(defaultSkillsHistoryDir, slug, id);
  const manualOf = (slug: string) => path.join(folderOf(slug), "SKILL.md");
  const keep = (slug: string) => copyFolder(folderOf(slug), snapshotOf(slug, `before-${Date.now()}`));
  return {
    readMasterSkillContent: (slug: string) => readFileSync(manualOf(slug), "utf8"),
    saveMasterSkill(slug: string, content: string) {
      keep(slug);
      writeFileSync(manualOf(slug), content);
    },
    rollbackMasterSkill(slug: string, snapshotId: string) {
      keep(slug);
      // Emptied first, so no file that the snapshot lacks stays behind.
      rmSync(folderOf(slug), { recursive: true });
      copyFolder(snapshotOf(slug, snapshotId), folderOf(slug));
    },
  };
}
