import { textsIn } from "@riziro/shared";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { ToolResultMessage } from "@earendil-works/pi-ai";
import type { ContextMessage } from ".";

/** Answers where the text lies now, or undefined when it could not be kept. */
export type PersistToolResult = (toolCallId: string, text: string) => Promise<string | undefined>;

type Content = ToolResultMessage["content"];

const PROTECTED_GROUPS = 2;
const LONGEST_OLD_RESULT = 8_000;
const TRIM_ABOVE = 200_000;
const TRIM_DOWN_TO = 100_000;
/** So much stays beside the path: the model sees what the result was, and mostly need not fetch it. */
const EXCERPT_LENGTH = 1_000;
const FULL_OUTPUT_MARKER = "[Riziro context budget: 完整输出";

export function createResultTrimming(persist: PersistToolResult) {
  /** Each result is written and cut once, and not before every request. */
  const trimmed = new WeakMap<Content, Content>();

  async function trim({ content, toolCallId }: ToolResultMessage): Promise<Content> {
    if (lengthOf(content) <= LONGEST_OLD_RESULT) return content;
    if (trimmed.has(content)) return trimmed.get(content)!;
    const whole = textsIn(content).join("\n");
    const file = whole.startsWith(FULL_OUTPUT_MARKER) ? undefined : await persist(toolCallId, whole);
    const text = file
      ? `${FULL_OUTPUT_MARKER}（${whole.length} 个字符）已保存到 ${file}；需要时请用 Read 分页读取。]\n\n${trimTextMiddle(whole, EXCERPT_LENGTH)}`
      : trimTextMiddle(whole, LONGEST_OLD_RESULT);
    const first = content.findIndex(({ type }) => type === "text");
    const short = content.flatMap((block, place): Content => {
      if (block.type !== "text") return [block];
      return place === first ? [{ type: "text", text }] : [];
    });
    trimmed.set(content, short);
    return short;
  }

  return async (messages: ContextMessage[]): Promise<ContextMessage[]> => {
    const groups = groupToolResults(messages);
    let sent = messages;
    let total = 0;
    let cursor = 0;
    for (const [position, group] of groups.entries()) {
      for (const [, { content }] of group) total += lengthOf(content);
      if (total <= TRIM_ABOVE) continue;
      for (; cursor <= position - PROTECTED_GROUPS && total > TRIM_DOWN_TO; cursor++) {
        for (const [index, result] of groups[cursor]!) {
          const content = await trim(result);
          if (content === result.content) continue;
          if (sent === messages) sent = [...messages];
          sent[index] = { ...result, content };
          total -= lengthOf(result.content) - lengthOf(content);
        }
      }
    }
    return sent;
  };
}

/** The results of one reply follow each other, and nothing else stands between them. */
function groupToolResults(messages: readonly ContextMessage[]) {
  const groups: [index: number, result: ToolResultMessage][][] = [];
  for (const [index, message] of messages.entries()) {
    if (message.role !== "toolResult") continue;
    if (messages[index - 1]?.role !== "toolResult") groups.push([]);
    groups.at(-1)!.push([index, message]);
  }
  return groups;
}

const lengthOf = (content: Content) =>
  content.reduce((sum, block) => sum + (block.type === "text" ? block.text.length : 0), 0);

export function trimTextMiddle(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const marker = `\n\n[Riziro context budget: 已省略 ${text.length - limit} 个字符以节省上下文；如仍需完整内容，请重新调用工具或分页读取。]\n\n`;
  const room = limit - marker.length;
  const head = Math.floor(room * 0.6);
  // Providers refuse half a character.
  return (room > 0 ? text.slice(0, head) + marker + text.slice(head - room) : text.slice(0, limit)).toWellFormed();
}

export function createToolResultPersist(folder: string): PersistToolResult {
  return async (toolCallId, text) => {
    // The id is the provider's.
    const name = toolCallId.replace(/[^\w-]/g, "_").slice(0, 100);
    const hash = createHash("sha256").update(text).digest("hex").slice(0, 16);
    const file = path.join(folder, `${name}-${hash}${isJson(text) ? ".json" : ".txt"}`);
    try {
      // The folder is not made with its parents: they may be a project that has gone.
      if (!existsSync(folder)) mkdirSync(folder);
      await writeFile(file, text, { mode: 0o600 });
      return file;
    } catch {
      return undefined;
    }
  };
}

function isJson(text: string): boolean {
  try {
    return typeof JSON.parse(text) === "object";
  } catch {
    return false;
  }
}
