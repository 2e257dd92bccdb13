import { shortened } from "@riziro/shared";
import {
  collectAssistantText,
  groupSdkMessages,
  userMessageTitleText,
  type AssistantTurn,
} from "@riziro/shared/transcripts";
import type { SDKMessage } from "@riziro/shared/agent-messages";

interface RetrospectiveTurn {
  /** From 1. */
  idx: number;
  role: "user" | "assistant";
  text: string;
}

const MAX_TOOL_LINES = 14;
const MAX_LENGTHS = { user: 2000, assistant: 2600 };
const MAX_TRANSCRIPT_LENGTH = 50_000;

export function retrospectiveTurnsOf(messages: readonly SDKMessage[]): RetrospectiveTurn[] {
  return groupSdkMessages(messages, undefined, { breakingSubtypes: [] })
    .filter((group) => group.type !== "system")
    .map((group, place) =>
      group.type === "user"
        ? { idx: place + 1, role: "user", text: userMessageTitleText(group.message) }
        : { idx: place + 1, role: "assistant", text: describeWork(group) },
    );
}

/** What was tried and what went wrong is the evidence, more than what was said. */
function describeWork({ assistantMessages, turnMessages }: AssistantTurn): string {
  const { text, toolSummaries } = collectAssistantText(assistantMessages);
  const calls = toolSummaries.slice(0, MAX_TOOL_LINES).map((summary) => `· ${summary}`);
  const more = toolSummaries.length - calls.length;
  const errors = turnMessages
    .flatMap((message) =>
      message.type === "user" && Array.isArray(message.message.content) ? message.message.content : [],
    )
    .filter((block) => block.type === "tool_result" && block.is_error).length;
  return [
    text,
    calls.length && "【执行】",
    ...calls,
    more && `· …另有 ${more} 个工具调用`,
    errors && `【本轮 ${errors} 处工具报错】`,
  ]
    .filter(Boolean)
    .join("\n");
}

/** Of too long a one the newest entries stay. */
export function formatRetrospectiveTranscript(turns: readonly RetrospectiveTurn[]): string {
  const kept: string[] = [];
  let length = 0;
  for (const { idx, role, text } of turns.toReversed()) {
    const cut = shortened(text, MAX_LENGTHS[role], " …[截断]");
    const entry =
      role === "user" ? `[Turn ${idx}] 用户：${cut}` : `[Turn ${idx}] 助手：${cut || "(仅工具调用，无文本)"}`;
    if (length + entry.length > MAX_TRANSCRIPT_LENGTH) break;
    length += entry.length + 2;
    kept.unshift(entry);
  }
  const dropped = turns.length - kept.length;
  if (dropped > 0)
    console.info(`[回溯] transcript 超 50000 字符，丢弃最早 ${dropped} 轮，仅分析最近 ${kept.length} 轮`);
  return kept.join("\n\n");
}
