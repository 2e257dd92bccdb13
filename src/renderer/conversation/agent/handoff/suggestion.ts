import type { AgentHandoff } from "@riziro/shared/messages";

/** From here on an agent may compact by itself at any moment. */
const CONTEXT_PRESSURE = 0.7;

interface SessionLength {
  turnCount: number;
  /** The person's setting; 0 never suggests anything. */
  suggestAfter: number;
  contextRatio: number;
}

/** Why a fresh session would be better, if it would. */
export function handoffReason({ turnCount, suggestAfter, contextRatio }: SessionLength): string | undefined {
  if (suggestAfter <= 0) return undefined;
  if (contextRatio >= CONTEXT_PRESSURE) return `上下文已用到 ${Math.round(contextRatio * 100)}%，再聊下去会触发压缩`;
  return turnCount >= suggestAfter ? `已经聊了 ${turnCount} 轮，适合换一个干净上下文继续` : undefined;
}

export function buildHandoffInstruction({ handoffPath }: Pick<AgentHandoff, "handoffPath">): string {
  return [
    `已从上一个会话交接过来，交接文档：${handoffPath}`,
    "",
    "请先读完这份文档，然后**只做确认，先不要动手**：",
    "",
    "1. 用 3 到 5 条复述你接手的目标、已经完成的部分和建议的下一步；",
    "2. 指出文档里含糊、缺失或需要我确认的地方；",
    "3. 等我确认之后再开始。",
  ].join("\n");
}
