/** The files of one workspace's Skill, as a person edits them in its page. */
import type { PageMessages } from "@riziro/desktop";
import {
  GLOBAL_BOOKKEEPING,
  readSkillText,
  SOURCE_MARK_FILE,
  type FoundSkillFolder,
} from "@riziro/session-store/skills";
import {
  createTextEntry,
  deleteTextEntry,
  listTextFiles,
  readTextFile,
  renameTextEntry,
  resolveTextPath,
  writeTextFile,
} from "../memory/text-files";
import { readCard, writeCard } from "./cards";
import type { SkillStore } from "./store";
import { reviseSkillText } from "./texts";

/**
 * Case is ignored because some file systems treat skill.md and SKILL.md as one file. The whole
 * relative path is compared, so docs/SKILL.md is an ordinary file.
 */
const isSkillText = (relativePath: string) => relativePath.toLowerCase() === "skill.md";

export function registerSkillFileHandlers(messages: PageMessages, store: SkillStore): void {
  // Turns the two names from a page into a folder or throws, so the handlers below need no check
  // of their own for a missing Skill.
  function skillAt(workspaceSlug: string, skillSlug: string): FoundSkillFolder {
    const folder = store.findFolder(workspaceSlug, skillSlug);
    if (!folder) throw new Error(`Skill 不存在: ${workspaceSlug}/${skillSlug}`);
    return folder;
  }

  // Each handler that takes a file path from a page gets it through here. The checks use the
  // relative path that resolveTextPath returns, not the text the page sent, so another spelling of
  // the same path is judged by its resolved form.
  function fileAt({ path }: FoundSkillFolder, given: unknown, kind?: "entry") {
    const file = resolveTextPath(path, "Skill 目录", given, kind);
    if (isSkillText(file.relativePath)) {
      throw new Error("SKILL.md 由专用接口管理，请通过 readWorkspaceSkillContent / writeWorkspaceSkillContent");
    }
    // Only the path is lowered, so a name on this list has to be lower-case to match.
    if ([SOURCE_MARK_FILE, ...GLOBAL_BOOKKEEPING].includes(file.relativePath.toLowerCase())) {
      throw new Error(`${file.relativePath} 由 Riziro 管理，不能修改`);
    }
    return file;
  }

  /** `edit` gets the Skill as it is when its turn has come. */
  const editing = <Result>(
    workspaceSlug: string,
    skillSlug: string,
    edit: (skill: FoundSkillFolder) => Result | Promise<Result>,
  ) =>
    store.change(() => {
      const skill = skillAt(workspaceSlug, skillSlug);
      // Writing handlers go through here and not straight to the file functions, so that each edit
      // runs both in its turn and under whileEditing.
      return store.approvals.whileEditing(workspaceSlug, skill, () => edit(skill));
    });
  const log = (done: string, ...steps: string[]) => console.info(`[Agent 工作区] ${done}: ${steps.join("/")}`);

  messages.handle("agent:read-skill-content", (_, ...names) => readSkillText(skillAt(...names).path));
  messages.handle("agent:write-skill-content", (_, workspaceSlug, skillSlug, content) =>
    editing(workspaceSlug, skillSlug, ({ path }) => reviseSkillText(path, content)),
  );
  messages.handle("agent:read-skill-card", (_, ...names) => readCard(skillAt(...names)));
  messages.handle("agent:write-skill-card", (_, workspaceSlug, skillSlug, patch) =>
    editing(workspaceSlug, skillSlug, (skill) => writeCard(skill, patch)),
  );

  // The main text is left out because it has its own pair of messages, and fileAt would refuse it
  // anyway.
  messages.handle("agent:list-skill-files", async (_, ...names) =>
    (await listTextFiles(skillAt(...names).path, "")).filter(({ name }) => !isSkillText(name)),
  );
  messages.handle("agent:read-skill-file", async (_, workspaceSlug, skillSlug, given) => {
    // Reading passes the same checks as writing, so managed files can't be read through this
    // message either.
    const { path, relativePath } = fileAt(skillAt(workspaceSlug, skillSlug), given);
    const file = await readTextFile(path, relativePath);
    if (!file) throw new Error(`文件不存在: ${relativePath}`);
    return file;
  });
  messages.handle("agent:write-skill-file", (_, workspaceSlug, skillSlug, given, content) =>
    editing(workspaceSlug, skillSlug, async (skill) => {
      // Resolved inside the edit, against the folder found when its turn came.
      const { path, relativePath } = fileAt(skill, given);
      await writeTextFile(path, content, relativePath);
      log("已更新 Skill 子文件", workspaceSlug, skillSlug, relativePath);
    }),
  );
  messages.handle("agent:create-skill-entry", (_, workspaceSlug, skillSlug, given, type) =>
    editing(workspaceSlug, skillSlug, async (skill) => {
      // "entry" is passed where the target may be a directory as well as a file, as in creating,
      // deleting and renaming.
      const entry = fileAt(skill, given, "entry");
      await createTextEntry(entry, type);
      log(`已创建 Skill 子${type === "directory" ? "目录" : "文件"}`, workspaceSlug, skillSlug, entry.relativePath);
    }),
  );
  messages.handle("agent:delete-skill-entry", (_, workspaceSlug, skillSlug, given) =>
    editing(workspaceSlug, skillSlug, async (skill) => {
      const entry = fileAt(skill, given, "entry");
      await deleteTextEntry(entry);
      // Reached only after the deletion has succeeded; a failure goes to the page and leaves no
      // such line.
      log("已删除 Skill 子项", workspaceSlug, skillSlug, entry.relativePath);
    }),
  );
  messages.handle("agent:rename-skill-entry", (_, workspaceSlug, skillSlug, fromRelative, toRelative) =>
    editing(workspaceSlug, skillSlug, async (skill) => {
      // Both ends are checked before anything moves. Renaming notes.md to Skill.md throws here,
      // and so does renaming SKILL.md to something else.
      const [from, to] = [fileAt(skill, fromRelative, "entry"), fileAt(skill, toRelative, "entry")];
      await renameTextEntry(from, to);
      const way = `${from.relativePath} → ${to.relativePath}`;
      console.info(`[Agent 工作区] Skill 子项重命名: ${workspaceSlug}/${skillSlug}: ${way}`);
    }),
  );
}
