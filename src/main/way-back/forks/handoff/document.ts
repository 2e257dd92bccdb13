/** The handoff document: what the model wrote for it, or else what the log itself can tell. */
import { relative, resolve } from "node:path";
import { isRecord, shortened } from "@riziro/shared";
import { promptTextOf, replyText, type SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentHandoff } from "@riziro/shared/messages";
import { writesFiles } from "@riziro/shared/permissions";
import { HANDOFF_REQUEST_TEXT } from "@riziro/shared/run-prompts";
import { isWithin } from "@riziro/storage/files";

const LONGEST_BODY = 12_000;
const LONGEST_QUOTE = 600;
const RECENT_TURNS = 6;
const MOST_FILES = 40;

export function handoffDocument(
  { id, title }: { id: string; title: string },
  body: string,
  source: AgentHandoff["handoffSource"],
  now: Date,
): string {
  return [
    "# 会话交接文档",
    "",
    `- 源会话：${title}（${id}）`,
    `- 生成时间：${now.toISOString()}`,
    `- 文档来源：${source === "agent" ? "源会话模型撰写" : "转录自动摘要（兜底）"}`,
    "",
    "---",
    "",
    shortened(body, LONGEST_BODY, "\n\n…（超长已截断）"),
    "",
  ].join("\n");
}

/**
 * Counts up instead of adding a second suffix: "A" becomes "A（续）", then "A（续 2）", then "A（续 3）". A
 * suffix without a number counts as 1.
 */
export function handoffTitle(title: string): string {
  const [, name, count = "1"] = /^(.*)（续 ?(\d+)?）$/s.exec(title) ?? [];
  return name === undefined ? `${title}（续）` : `${name}（续 ${Number(count) + 1}）`;
}

/**
 * Goes through the log once. Each prompt opens a turn, and the assistant messages after it fill in
 * its reply and add to the changed files.
 */
export function transcriptSummary(log: readonly SDKMessage[], cwd: string): string {
  const turns: { prompt: string; reply: string }[] = [];
  const files = new Set<string>();
  for (const message of log) {
    const prompt = promptTextOf(message);
    if (prompt !== undefined) turns.push({ prompt: prompt.trim(), reply: "" });
    if (message.type !== "assistant") continue;
    const turn = turns.at(-1);
    // The last message with text wins; one that holds only tool calls leaves the earlier reply in
    // place.
    if (turn) turn.reply = replyText([message]) || turn.reply;
    for (const block of message.message.content) {
      // Gives false or undefined for blocks that write no file, and the typeof check below drops
      // these.
      const path =
        block.type === "tool_use" && writesFiles(block.name) && isRecord(block.input) && block.input["file_path"];
      if (typeof path !== "string") continue;
      const file = resolve(cwd, path);
      // Files inside the working folder are listed relative to it, others as the tool named them.
      // The set keeps each at the place of its first mention.
      files.add(isWithin(cwd, file) ? relative(cwd, file) : path);
    }
  }
  // Compaction and the handoff request are no part of the talk. The heading counts all remaining
  // turns, though only the last six are quoted: with nine turns it says 9 and shows 4 to 9.
  const spoken = turns.filter(({ prompt }) => prompt !== "/compact" && prompt !== HANDOFF_REQUEST_TEXT);
  const quote = (text: string) => shortened(text, LONGEST_QUOTE);
  const recent = spoken
    .slice(-RECENT_TURNS)
    .map(({ prompt, reply }) => `**用户**：${quote(prompt)}\n\n**Agent**：${quote(reply) || "（没有回复）"}`);
  const changed = [...files].slice(-MOST_FILES).map((path) => `- ${path}`);
  return [
    ["最初的请求", quote(spoken[0]?.prompt ?? "")],
    ["改动过的文件", changed.join("\n")],
    [`最近的对话（共 ${spoken.length} 轮）`, recent.join("\n\n")],
  ]
    .map(([heading, text]) => `## ${heading}\n\n${text || "无"}`)
    .join("\n\n");
}
