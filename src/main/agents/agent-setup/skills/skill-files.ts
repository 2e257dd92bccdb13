/** The files of a Skill, as a person edits them in its page. */
import type { PageMessages } from "@riziro/desktop";
import { GLOBAL_BOOKKEEPING, readSkillText, SOURCE_MARK_FILE, type FoundSkillFolder } from "@riziro/storage/skills";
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
import { raiseSkillVersion, reviseSkillText } from "./texts";

/**
 * Answers the page's messages for reading and changing a Skill's text, its card and its other
 * files. Reads find the folder and go straight to it. Changes queue in store.change, and those to
 * a workspace's Skill also run inside approvals.whileEditing. Paths of other files go through
 * fileAt, which refuses SKILL.md and the bookkeeping files, and a workspace Skill gets its version
 * raised once such a change has succeeded.
 */
const isSkillText = (relativePath: string) => relativePath.toLowerCase() === "skill.md";

export function registerSkillFileHandlers(messages: PageMessages, store: SkillStore): void {
  function skillAt(workspaceSlug: string, skillSlug: string): FoundSkillFolder {
    // With an active and an inactive folder of the same slug this is the active one, since
    // findFolder lists those first.
    const folder = store.findFolder(workspaceSlug, skillSlug);
    if (!folder) throw new Error(`Skill 不存在: ${workspaceSlug}/${skillSlug}`);
    return folder;
  }

  /** For its files a global Skill is named by its id, without a workspace. */
  const folderAt = (workspaceSlug: string, name: string): { path: string } =>
    workspaceSlug === "" ? store.globals.find(name) : skillAt(workspaceSlug, name);

  function fileAt({ path }: { path: string }, given: unknown, kind?: "entry") {
    const file = resolveTextPath(path, "Skill 目录", given, kind);
    // The whole relative path is compared in lower case: `SKILL.MD` is refused, but
    // `docs/skill.md` is an ordinary file.
    if (isSkillText(file.relativePath)) {
      throw new Error("SKILL.md 由专用接口管理，请通过 readWorkspaceSkillContent / writeWorkspaceSkillContent");
    }
    // Only the given path is lowered, so the names in these constants must be lower case to match.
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
      // Looked up inside the queued work, because a change ahead of it may have moved or removed
      // the folder.
      const skill = skillAt(workspaceSlug, skillSlug);
      return store.approvals.whileEditing(workspaceSlug, skill, () => edit(skill));
    });
  // A global Skill must be the person's own, which findOwnGlobal checks; it gets neither the
  // approval step nor a new version here.
  const editingFiles = (workspaceSlug: string, name: string, edit: (skill: { path: string }) => Promise<void>) =>
    workspaceSlug === ""
      ? store.change(() => edit(store.findOwnGlobal(name)))
      : editing(workspaceSlug, name, async (skill) => {
          // If the edit throws, the version stays as it was. It also stays when SKILL.md names
          // none.
          await edit(skill);
          // By that others see that there is something new.
          await raiseSkillVersion(skill.path);
        });
  const log = (done: string, ...steps: string[]) => console.info(`[Agent 工作区] ${done}: ${steps.join("/")}`);

  messages.handle("agent:read-skill-content", (_, ...names) => readSkillText(skillAt(...names).path));
  // This uses `editing` and not `editingFiles`, because reviseSkillText already sees to the
  // version and a second raise would follow.
  messages.handle("agent:write-skill-content", (_, workspaceSlug, skillSlug, content) =>
    editing(workspaceSlug, skillSlug, ({ path }) => reviseSkillText(path, content)),
  );
  messages.handle("agent:read-skill-card", (_, ...names) => readCard(skillAt(...names)));
  messages.handle("agent:write-skill-card", (_, workspaceSlug, skillSlug, patch) =>
    editing(workspaceSlug, skillSlug, (skill) => writeCard(skill, patch)),
  );

  messages.handle("agent:list-skill-files", async (_, ...names) =>
    (await listTextFiles(folderAt(...names).path, "")).filter(
      ({ name }) => !isSkillText(name) && !GLOBAL_BOOKKEEPING.includes(name),
    ),
  );
  messages.handle("agent:read-skill-file", async (_, workspaceSlug, skillSlug, given) => {
    const { path, relativePath } = fileAt(folderAt(workspaceSlug, skillSlug), given);
    const file = await readTextFile(path, relativePath);
    // Nothing found becomes an error, so the page never takes a missing file for one without text.
    if (!file) throw new Error(`文件不存在: ${relativePath}`);
    return file;
  });
  messages.handle("agent:write-skill-file", (_, workspaceSlug, skillSlug, given, content) =>
    editingFiles(workspaceSlug, skillSlug, async (skill) => {
      // Resolved before the write, so a refused path changes no file and raises no version.
      const { path, relativePath } = fileAt(skill, given);
      await writeTextFile(path, content, relativePath);
      log("已更新 Skill 子文件", workspaceSlug, skillSlug, relativePath);
    }),
  );
  messages.handle("agent:create-skill-entry", (_, workspaceSlug, skillSlug, given, type) =>
    editingFiles(workspaceSlug, skillSlug, async (skill) => {
      const entry = fileAt(skill, given, "entry");
      await createTextEntry(entry, type);
      log(`已创建 Skill 子${type === "directory" ? "目录" : "文件"}`, workspaceSlug, skillSlug, entry.relativePath);
    }),
  );
  messages.handle("agent:delete-skill-entry", (_, workspaceSlug, skillSlug, given) =>
    editingFiles(workspaceSlug, skillSlug, async (skill) => {
      const entry = fileAt(skill, given, "entry");
      await deleteTextEntry(entry);
      log("已删除 Skill 子项", workspaceSlug, skillSlug, entry.relativePath);
    }),
  );
  messages.handle("agent:rename-skill-entry", (_, workspaceSlug, skillSlug, fromRelative, toRelative) =>
    editingFiles(workspaceSlug, skillSlug, async (skill) => {
      // Both ends are checked before anything moves: SKILL.md can neither be renamed away nor be
      // overwritten by renaming another file to it.
      const [from, to] = [fileAt(skill, fromRelative, "entry"), fileAt(skill, toRelative, "entry")];
      await renameTextEntry(from, to);
      const way = `${from.relativePath} → ${to.relativePath}`;
      console.info(`[Agent 工作区] Skill 子项重命名: ${workspaceSlug}/${skillSlug}: ${way}`);
    }),
  );
}
