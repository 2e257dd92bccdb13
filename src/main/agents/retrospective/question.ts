/*
 * Holds both halves of the exchange with the model: the prompts that ask for abandoned directions,
 * and the reader that turns the reply into typed findings. The user prompt shows the expected
 * JSON, and the reader picks its fields by the same names, so a renamed field has to change in
 * both. The reader tells an unreadable reply from an empty result, as the watermark depends on
 * that difference.
 */
import { isRecord, asTextOrNumber } from "@riziro/shared";
import type { RetrospectiveResult, TaskGraphNode } from "@riziro/shared/messages";

/**
 * Inclusive: 0.7 is kept and 0.69 dropped. Rule 8 of the system prompt names the same number, so
 * change both together.
 */
const MIN_CONFIDENCE = 0.7;

export const RETROSPECTIVE_SYSTEM_PROMPT = `你是严格的分析者，阅读人与 Agent 一起做研究或工程的工作记录。你的结论会在探索图上标出被放弃的分支，只标确定的：宁可漏掉，不可标错。

规则：
1. 只有明确说出的放弃才算，例如“这条路走不通”“不用 X 了，改用 Y”“这个先搁置”。
2. 在同一方向里调参数、改配置、修错误、重跑，都不是放弃，即使有人说“还是不行”。
3. 放弃要同时有两点：否定了一个方向，并且明确转向别的方向或明确搁置。
4. “【执行】”和工具报错的标记是证据：建过任务或写过代码，遇到错误或受阻，随后转去做别的，再没回来。缺少这类证据的，宁可不写。
5. direction 必须是 evidenceTurns 里真正讨论过的方向；reasonVerbatim 必须是记录里的原话，可以删节，不得改写。
6. 只有与某个任务节点明确对应时才填 mappedTaskId，否则填 null；节点列表为空时一律填 null。
7. 简单问答或只有一个任务的会话，返回空列表。
8. confidence 在 0 到 1 之间，只表示你有多确定这次放弃是明确说出的；低于 0.7 的不要输出。
9. 只输出 JSON，不加其他文字，不加 Markdown 代码围栏。`;

/**
 * Sent to the model as a filled-in sample, which is why the values are explanations and not data.
 */
const REPLY_FORM = {
  direction: "被放弃方向的简称",
  reason: "一句话原因",
  reasonCategory:
    "technical_infeasibility | better_alternative_found | user_preference_change | cost_or_complexity | performance_unsatisfactory | scope_reduction | other",
  reasonVerbatim: "记录中的原话",
  evidenceTurns: ["作为证据的轮次编号（数字）"],
  switchedTo: "转向的新方向，没有则为 null",
  mappedTaskId: "对应任务节点的 id，没有则为 null",
  confidence: 0,
};

export function buildRetrospectiveUserPrompt(transcript: string, nodes: readonly TaskGraphNode[], sessionId: string) {
  return `下面是一段人与 Agent 工作会话的增量记录，已按轮次编号；请只找出被明确放弃的方向，并对应到现有的任务节点。

会话：${sessionId}

现有任务节点（对应到其中之一，或 null）：
${nodes.map(({ id, subject }) => `- ${id}：${subject}`).join("\n") || "（无）"}

===== 记录开始 =====
${transcript}
===== 记录结束 =====

按这个结构输出 JSON：
${JSON.stringify({ abandonments: [REPLY_FORM] }, null, 2)}`;
}

type Abandonment = RetrospectiveResult["unmappedNotes"][number] & { mappedTaskId: string };

/** The abandonments that the model is sure of. Undefined when its reply holds no JSON object. */
export function readAbandonments(reply: string): Abandonment[] | undefined {
  let abandonments: unknown;
  try {
    // Cuts from the first `{` to the last `}`, so words or a code fence around the JSON do no
    // harm. Without braces the slice is empty, and parsing it throws.
    ({ abandonments } = JSON.parse(reply.slice(reply.indexOf("{"), reply.lastIndexOf("}") + 1)) as Record<
      string,
      unknown
    >);
  } catch {
    return undefined;
  }
  // Valid JSON without a list of abandonments gives an empty array, not undefined: the model has
  // answered and found nothing.
  return (Array.isArray(abandonments) ? abandonments : []).filter(isRecord).flatMap((found) => {
    const { confidence, evidenceTurns } = found;
    // A confidence sent as text, such as "0.9", is dropped as well.
    if (typeof confidence !== "number" || confidence < MIN_CONFIDENCE) return [];
    return {
      direction: asTextOrNumber(found["direction"]),
      reason: asTextOrNumber(found["reason"]),
      reasonVerbatim: asTextOrNumber(found["reasonVerbatim"]),
      evidenceTurns: Array.isArray(evidenceTurns) ? evidenceTurns.map(Number).filter(Number.isInteger) : [],
      switchedTo: asTextOrNumber(found["switchedTo"]) || null,
      mappedTaskId: asTextOrNumber(found["mappedTaskId"]),
      confidence,
    };
  });
}
