/** A conversation as a text that anybody can read: what was said and done, without what the tools have answered. */
import { homedir } from "node:os";
import { join } from "node:path";
import type { Dialogs, DesktopWindow } from "@riziro/desktop";
import { buildTranscriptRows, groupSdkMessages, renderTranscriptMarkdown } from "@riziro/shared/transcripts";
import { atomicWriteFile } from "@riziro/storage/files";
import type { SDKMessage } from "@riziro/shared/agent-messages";

const NOT_IN_NAMES = /[\\/:*?"<>|\p{Cc}]/gu;

/** Resolves with the file, or with null when the person chose none. */
export async function exportMarkdown(
  { id, title }: { id: string; title: string },
  readMessages: () => Promise<SDKMessage[]>,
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
  const rows = buildTranscriptRows(groupSdkMessages(await readMessages()));
  await atomicWriteFile(path, `${headOf(title, id)}${renderTranscriptMarkdown(rows)}`, 0o644);
  return path;
}

const headOf = (title: string, id: string) =>
  `# ${title}\n\nSession: ${id}\n\n> 自动清洗自会话 JSONL，流式快照与工具回包已过滤。\n\n`;
