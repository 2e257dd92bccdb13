/** The tasks and messages that the governor words itself. */
import type { TaskGraphNode } from "@riziro/shared/messages";
import { withoutKeys } from "@riziro/shared/secrets";

const CREDENTIAL =
  /\b(?:api[_-]?key|(?:access|refresh)[_-]?token|authorization|password|secret)\s*[:=]\s*(?:bearer\s+)?[^\s,;]*/gi;

/** On one line, without credentials, and no longer than `maxChars`. */
export function redactHarnessText(text: string, maxChars: number): string {
  const plain = withoutKeys(text.replace(CREDENTIAL, "[redacted]"), "[redacted]").replace(/\s+/g, " ").trim();
  const characters = Array.from(plain);
  return characters.length <= maxChars ? plain : `${characters.slice(0, maxChars - 1).join("")}…`;
}

const CONTINUING_WORK =
  /持续(?:推进|执行|完成|迭代|跟进)|分阶段|一直做到|直到.{0,12}(?:完成|通过|做完)|从头到尾|长期任务|\bkeep (?:going|working)\b|\buntil\b.{0,30}\b(?:done|pass|passes|complete)\b/i;
const MERE_QUESTION = /[?？]\s*$|什么是|是什么|为什么|解释|介绍一下|翻译|不要执行|\bexplain\b/i;
const ORDER = /开始执行|立即执行|直接(?:动手|开始|执行)|\bgo ahead\b/i;

/** The first task of a session, for a request that clearly asks for sustained work. */
export function rootTaskOf(userMessage: string): { subject: string; description: string } | undefined {
  const message = userMessage.trim();
  if (!CONTINUING_WORK.test(message) || (MERE_QUESTION.test(message) && !ORDER.test(message))) return undefined;
  return {
    subject: redactHarnessText(message.split(/[\n。！]/)[0]!, 80),
    description: [
      "由 Re Dezo Dadazar 建立的最小任务骨架；Agent 应依据实际发现补充子任务、依赖与分支。",
      `用户请求：${redactHarnessText(message.replace(MARK_LINE, ""), 600)}`,
      ...(message.match(MARK_LINE) ?? []).slice(0, 8).map((line) => redactHarnessText(line, 220)),
    ].join("\n"),
  };
}

/** What the person has named as proof or product keeps a line of its own, for a mark reaches to the end of its line. */
const MARK_LINE = /@(?:verify|artifact)\b.*/gi;

export function buildContinuationMessage({ subject, description }: TaskGraphNode): string {
  const explanation = redactHarnessText(description, 600);
  return [
    `继续 Project Graph 中已就绪的任务：${redactHarnessText(subject, 180)}`,
    ...(explanation ? [`任务说明：${explanation}`] : []),
    "这是用户明确选择的后续任务。仅聚焦该任务；如需改变方向，请先向用户说明。",
  ].join("\n");
}
