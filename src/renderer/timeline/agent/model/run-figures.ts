import { durationText } from "@riziro/shared";
import { usageToldBy, type SDKMessage } from "@riziro/shared/agent-messages";

/** "12.3s", and from a minute on "2m 5.0s". */
export function formatStopwatch(milliseconds: number): string {
  const tenths = Math.floor(Math.max(0, milliseconds) / 100);
  const minutes = Math.floor(tenths / 600);
  return `${minutes > 0 ? `${minutes}m ` : ""}${((tenths % 600) / 10).toFixed(1)}s`;
}

export const formatRunDuration = (milliseconds: number): string =>
  milliseconds < 9_950 ? `${(milliseconds / 1000).toFixed(1)} 秒` : durationText(milliseconds);

const formatCost = (usd: number): string => (usd < 0.01 ? "不到 $0.01" : `约 $${usd.toFixed(2)}`);

interface RunFigures {
  /** What is seen without asking. */
  gist: string;
  lines: string[];
}

/** What a turn took, a line for each figure; nothing where the runtime has not said. */
export function runFiguresOf(turnMessages: readonly SDKMessage[]): RunFigures | undefined {
  const end = turnMessages.findLast((message) => message.type === "result" || message._usage);
  if (typeof end?._durationMs !== "number") return undefined;
  const duration = formatRunDuration(end._durationMs);
  const usage = usageToldBy(end);
  const costUsd = end.type === "result" ? end.total_cost_usd : end._costUsd;
  // The runtimes count what came from the cache apart from the input.
  const counts = {
    输入: usage?.input_tokens,
    输出: usage?.output_tokens,
    缓存写入: usage?.cache_creation_input_tokens,
    缓存读取: usage?.cache_read_input_tokens,
  };
  const lines = Object.entries(counts).flatMap(([name, count]) => (count ? `${name}: ${count.toLocaleString()}` : []));
  // Models that run here are free.
  const cost = costUsd ? formatCost(costUsd) : undefined;
  return {
    gist: cost ? `${duration} · ${cost}` : duration,
    lines: [`耗时: ${duration}`, ...lines, ...(cost ? [`费用: ${cost}，按模型的公开价格估算`] : [])],
  };
}
