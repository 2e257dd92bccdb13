/** Skills in the common form, a folder with a SKILL.md, that were made for any agent. */
import { isUtf8 } from "node:buffer";
import { randomUUID } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { realpath, replaceFolder } from "@riziro/storage/files";
import {
  copySkillDirectory,
  GLOBAL_BOOKKEEPING,
  isSkillFolder,
  SKILL_FILE,
  SOURCE_MARK_FILE,
  writeSourceMark,
} from "@riziro/storage/skills";
import type { WorkspaceSkill } from "@riziro/shared/messages";
import { assertSafePathSegment, toSlugKey } from "@riziro/shared/paths";
import { decodePlainText } from "@riziro/shared/text-encoding";
import type { SkillLists } from "./lists";
import type { SkillStore } from "./store";
import { writeSkillText } from "./texts";

/**
 * Copies Skills from a folder that the person chose into a workspace. Those whose slug is already
 * there are dropped first; the others are copied, marked and approved one after the other, and
 * their list entries are read at the end. An error partway leaves the Skills that were imported
 * before it in place.
 */
const NOT_COPIED = [SOURCE_MARK_FILE, ...GLOBAL_BOOKKEEPING, ".git"];

/** The folder is a Skill itself, or holds several. What the workspace has already stays as it is. */
export async function importSkillFolder(
  store: SkillStore,
  lists: SkillLists,
  workspaceSlug: string,
  chosen: string,
): Promise<WorkspaceSkill[]> {
  const found = await skillFoldersAt(await realpath(chosen));
  if (found.length === 0) throw new Error("这个文件夹里没有 Skill：Skill 是一个带有 SKILL.md 的文件夹");
  const slugOf = (path: string) => assertSafePathSegment(basename(path), "Skill slug");
  const known = new Set(store.foldersOf(workspaceSlug).map(({ slug }) => toSlugKey(slug)));
  const wanted = found.filter((path) => !known.has(toSlugKey(slugOf(path))));
  // Refused only when nothing is left: of three Skills with one already present, two are imported
  // and the third is skipped without a message.
  if (wanted.length === 0) throw new Error(`当前工作区已存在同名 Skill: ${found.map(slugOf).join("、")}`);

  for (const source of wanted) {
    const slug = slugOf(source);
    const path = store.freePath(workspaceSlug, slug, `当前工作区已存在同名 Skill: ${slug}`);
    await replaceFolder(path, async (folder) => {
      await copySkillDirectory(source, folder, { exclude: NOT_COPIED });
      // Models are given the text as it lies there, and read no other encoding.
      const text = await readFile(join(folder, SKILL_FILE));
      if (!isUtf8(text)) await writeSkillText(folder, decodePlainText(text));
      // The source's own mark was left out of the copy, so the import gets a new id instead of
      // sharing one.
      writeSourceMark(folder, { scope: "workspace", workspaceSkillId: randomUUID() });
    });
    // The approval is bound to a hash of the folder, so it has to wait until the text and the mark
    // are written.
    await store.approvals.allow(workspaceSlug, { slug, path });
    console.info(`[Agent 工作区] 已从文件夹导入 Skill: ${workspaceSlug}/${slug}`);
  }
  return Promise.all(wanted.map((path) => lists.skillAt(workspaceSlug, slugOf(path))));
}

/**
 * Looks one level deep at most. A folder that is a Skill itself is the whole answer, and Skills
 * nested in it are not searched for.
 */
async function skillFoldersAt(folder: string): Promise<string[]> {
  if (isSkillFolder(folder)) return [folder];
  const entries = await readdir(folder, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => join(folder, name))
    .filter(isSkillFolder);
}
