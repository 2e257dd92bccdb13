/** A conversation as a text that anybody can read. */
import { homedir } from "node:os";
import { join } from "node:path";
import type { Dialogs, DesktopWindow } from "@riziro/desktop";
import { atomicWriteFile } from "@riziro/storage/files";

const NOT_IN_NAMES = /[\\/:*?"<>|\p{Cc}]/gu;

/** Asks where to put the file, and writes the text into it. Resolves with null when the person chose none. */
export type SaveMarkdown = (
  title: string,
  readText: () => Promise<string>,
  window: DesktopWindow,
) => Promise<string | null>;

export async function exportMarkdown(
  title: string,
  readText: () => Promise<string>,
  dialogs: Pick<Dialogs, "saveFile">,
  window: DesktopWindow,
): Promise<string | null> {
  const name = title.replace(NOT_IN_NAMES, " ").trim().slice(0, 80) || "会话";
  const path = await dialogs.saveFile({
    window,
    title: "导出为 Markdown",
    suggestedPath: join(homedir(), `${name}.md`),
    filters: [{ name: "Markdown", extensions: ["md"] }],
  });
  if (path === undefined) return null;
  await atomicWriteFile(path, `# ${title}\n\n${await readText()}`, 0o644);
  return path;
}
