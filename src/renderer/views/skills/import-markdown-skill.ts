import { desktopAPI } from "../../lib/desktop-api";
import { textOfBase64 } from "../../lib/base64";
import { toast } from "../../lib/toast";
import { readImportedMarkdown } from "./imported-markdown";

/** Makes a global Skill of a Markdown file that the person chooses. False when they chose none. */
export async function importMarkdownSkill(): Promise<boolean> {
  const { files } = await desktopAPI.openFileDialog();
  const file = files.find(({ filename }) => filename.toLowerCase().endsWith(".md"));
  if (!file) {
    if (files.length > 0) toast.error("请选择以 .md 结尾的 Markdown 文件");
    return false;
  }
  const { slug, name, description, text } = readImportedMarkdown(file.filename, textOfBase64(file.data));
  await desktopAPI.globalSkill.createUser(slug, name, description, text, true);
  toast.success(`已导入全局 Skill：${name}`);
  return true;
}
