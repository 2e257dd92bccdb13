/** A folder that holds a Skill, or several, for a Core: it gets them text by text, as somebody would write them there. */
import { Buffer, isUtf8 } from "node:buffer";
import type { DroppedFile, WorkspaceSkill } from "@riziro/shared/messages";
import { parseFrontmatterFields, splitFrontmatter } from "@riziro/shared/skills";
import { callFor } from "./calls";
import type { Ask } from "./form";

const SKILL_FILE = "SKILL.md";

/**
 * Imports the Skills in the folder whose slugs the workspace does not have yet. The ones it
 * already has are passed over, and that is an error only when no new one is left. The checks on
 * the folder come before the first write, so a folder that fails them changes nothing.
 */
export async function importSkillFolder(
  ask: Ask,
  workspaceSlug: string,
  folder: readonly DroppedFile[] = [],
): Promise<WorkspaceSkill[]> {
  const write = (operation: string, ...args: readonly string[]) =>
    ask(callFor("resource", [operation, [workspaceSlug, ...args]]));
  const listSkills = async () =>
    (await ask(callFor("resource", ["getAllWorkspaceSkills", [workspaceSlug, true]]))) as readonly WorkspaceSkill[];

  const files = folder.map(({ filename, folders = [], data }) => {
    const bytes = typeof data === "string" ? Buffer.from(data, "base64") : Buffer.from(data);
    const path = [...folders, filename].join("/");
    // A zero byte is valid UTF-8, so it needs its own test beside isUtf8.
    if (bytes.includes(0) || !isUtf8(bytes)) throw new Error(`「${path}」不是文本，不能传到 Core，Skill 没有导入`);
    return { path, text: bytes.toString() };
  });
  const known = new Set((await listSkills()).map(({ slug }) => slug));
  const found = files.flatMap(({ path, text }) => {
    // SKILL.md counts with one or two folders above it. "pack/pdf/SKILL.md" gives the place
    // "pack/pdf/" and the slug "pdf", while one at the top or three folders deep is not matched.
    const [place] = new RegExp(`^(?:[^/]+/){1,2}(?=${SKILL_FILE}$)`).exec(path) ?? [];
    return place ? [{ place, slug: place.split("/").at(-2)!, text }] : [];
  });
  if (found.length === 0) throw new Error("这个文件夹里没有 Skill：Skill 是一个带有 SKILL.md 的文件夹");
  const wanted = found.filter(({ slug }) => !known.has(slug));
  if (wanted.length === 0) throw new Error(`当前工作区已存在同名 Skill: ${found.map(({ slug }) => slug).join("、")}`);

  for (const { place, slug, text } of wanted) {
    const { name = slug, description = "" } = parseFrontmatterFields(text);
    await write("createWorkspaceSkill", slug, name, description, splitFrontmatter(text).body);
    try {
      await write("writeWorkspaceSkillContent", slug, text);
      for (const file of files) {
        // The place ends in a slash, so "pdf/" does not take in "pdf-old/a.md". What remains is
        // relative to the Skill: "pack/pdf/ref/a.md" becomes "ref/a.md".
        const path = file.path.startsWith(place) && file.path.slice(place.length);
        if (!path || path === SKILL_FILE) continue;
        await write("createSkillEntry", slug, path, "file");
        await write("writeSkillFile", slug, path, file.text);
      }
    } catch (error) {
      // Half of one would be taken for the whole.
      await write("deleteWorkspaceSkill", slug).catch(() => {});
      throw error;
    }
  }
  return (await listSkills()).filter((skill) => wanted.some(({ slug }) => slug === skill.slug));
}
