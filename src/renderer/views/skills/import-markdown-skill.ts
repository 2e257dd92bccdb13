import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { readImportedMarkdown } from "./imported-markdown";

/** Makes a global Skill of a Markdown file that the person chooses. False when they chose none. */
export async function importMarkdownSkill(): Promise<boolean> {
  const { files } = await desktopAPI.openFileDialog();
  const file = files.find(({ filename }) => filename.toLowerCase().endsWith(".md"));
  if (!file) return false;
  const bytes = Uint8Array.from(atob(file.data), (letter) => letter.charCodeAt(0));
  const { slug, name, description, text } = readImportedMarkdown(file.filename, new TextDecoder().decode(bytes));
  await desktopAPI.globalSkill.createUser(slug, name, description, text, true);
  toast.success(`已导入全局 Skill：${name}`);
  return true;
}
