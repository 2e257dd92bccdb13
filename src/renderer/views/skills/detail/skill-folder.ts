import type { TextFileContent, WorkspaceSkill } from "@riziro/shared/messages";
import { patchSkillMdFrontmatter, splitFrontmatter, withFrontmatter } from "@riziro/shared/skills";
import { desktopAPI } from "../../../lib/desktop-api";
import type { TextFolder } from "../../text-files";
import { isBuiltin, isOwn } from "../skill-list";

/** The file with a Skill's instructions. What it says about itself is edited apart from them. */
export const SKILL_TEXT = "SKILL.md";

interface SkillFolder extends TextFolder {
  /** Changes what SKILL.md says about itself. */
  describe(about: { name: string; description: string }): Promise<void>;
}

/** With `changesMasterSkills` the instructions of a built-in one can be written too. */
export function skillFolderOf(workspaceSlug: string, skill: WorkspaceSkill, changesMasterSkills: boolean): SkillFolder {
  const { slug, sourceSkillId = "" } = skill;
  const isOfWorkspace = isOwn(skill);
  // The files of a global one are asked for without a workspace.
  const place = isOfWorkspace ? ([workspaceSlug, slug] as const) : (["", sourceSkillId] as const);
  const { read, write, describe } = skillTextOf(
    isOfWorkspace
      ? {
          read: () => desktopAPI.readSkillContent(workspaceSlug, slug),
          write: (text) => desktopAPI.writeSkillContent(workspaceSlug, slug, text),
        }
      : changesMasterSkills && isBuiltin(skill)
        ? {
            read: () => desktopAPI.skillMaster.read(slug),
            write: (text) => desktopAPI.skillMaster.save(slug, text),
          }
        : {
            read: () => desktopAPI.globalSkill.read(sourceSkillId),
            write: (text) => desktopAPI.globalSkill.save(sourceSkillId, text, workspaceSlug, "global"),
          },
  );
  const isReadOnly = !isOfWorkspace && isBuiltin(skill);
  return {
    list: () => desktopAPI.listSkillFiles(...place),
    read: (path) => (path === SKILL_TEXT ? read() : desktopAPI.readSkillFile(...place, path)),
    write: (path, content) =>
      path === SKILL_TEXT ? write(path, content) : desktopAPI.writeSkillFile(...place, path, content),
    ...(!isReadOnly && {
      create: (path, type) => desktopAPI.createSkillEntry(...place, path, type),
      rename: (from, to) => desktopAPI.renameSkillEntry(...place, from, to),
      remove: (path) => desktopAPI.deleteSkillEntry(...place, path),
    }),
    describe,
  };
}

/** Shows the instructions without the front matter, which stays in the file. */
function skillTextOf(file: { read(): Promise<string>; write(text: string): Promise<unknown> }) {
  return {
    async read(): Promise<TextFileContent> {
      const { body } = splitFrontmatter(await file.read());
      return { relativePath: SKILL_TEXT, isText: true, size: new Blob([body]).size, content: body };
    },
    async write(_: string, body: string): Promise<void> {
      const whole = await file.read();
      const hasFrontmatter = splitFrontmatter(whole).frontmatter !== null;
      await file.write(hasFrontmatter ? patchSkillMdFrontmatter(whole, { body }) : body);
    },
    async describe(about: { name: string; description: string }): Promise<void> {
      await file.write(withFrontmatter(await file.read(), about));
    },
  };
}
