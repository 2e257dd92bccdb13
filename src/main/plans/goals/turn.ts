/** One turn of a goal as a run of its session, and what the agent says of it. */
import { defineAgentTool, fullToolName, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { errorCodeOf, hasFailedForNow } from "@riziro/agent-core/errors";
import { usageToldBy, type SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentGoal, GoalUsage } from "@riziro/shared/goals";
import type { RunCompletion } from "@riziro/shared/messages";
import { mentionedIn } from "@riziro/shared/quotes";
import * as z from "zod";
import type { Runs } from "../../agents/runs";
import type { GoalTurn } from "./runner";
import { buildGoalTurnPrompt, GOAL_REPORT_TOOL } from "./turn-prompt";
import type { GoalTurnResult } from "./verdict";

const reportInput = z.object({
  status: z.enum(["continue", "complete", "blocked"]),
  summary: z.string().min(1).max(2000),
  evidence: z.array(z.string().min(1).max(1000)).max(20),
});

/** What all of the goal's turns may use up together is used up: the person decides about more. */
const AT_LIMIT = ["max_turns", "max_budget"];

export function createGoalTurns(runs: Pick<Runs, "runAgentHeadless">) {
  /** By session, while its goal has a turn: the goal, and the last word on it. */
  const current = new Map<string, { goal: AgentGoal; report?: GoalTurnResult }>();

  return {
    async run(turn: GoalTurn): Promise<GoalTurnResult> {
      const { sessionId, goal, iteration, activeRunId: triggerId } = turn.goal;
      const held: { goal: AgentGoal; report?: GoalTurnResult } = { goal: turn.goal };
      current.set(sessionId, held);
      let completion: RunCompletion | undefined;
      try {
        const request = { sessionId, userMessage: goal, internalPrompt: buildGoalTurnPrompt(turn) };
        await runs.runAgentHeadless(
          {
            ...request,
            initiator: "goal",
            goalIteration: iteration,
            triggerId,
            mentionedSkills: mentionedIn(goal, "skill"),
            mentionedMcpServers: mentionedIn(goal, "mcp"),
            mentionedSessionIds: mentionedIn(goal, "session"),
          },
          { source: "goal", onComplete: (latest) => (completion = latest) },
        );
      } catch (error) {
        if ((error as { code?: string }).code !== "AGENT_SESSION_BUSY") throw error;
        return { status: "continue", outcome: "deferred", summary: "等待当前会话空闲", evidence: [] };
      } finally {
        current.delete(sessionId);
      }
      return { ...resultOf(completion, held.report), usage: usageOf(completion?.messages ?? []) };
    },

    /** With this the agent says how far it is. Only the last call of a turn counts. */
    reportToolFor: (sessionId: string): AgentTool =>
      defineAgentTool({
        ...GOAL_REPORT_TOOL,
        effect: "reads",
        description:
          "Report the current Goal turn result to the host. This is an internal control tool, not a user-facing message, and only for turns that say they belong to a Goal. Use status complete only with real evidence; use blocked only when user input or an external state change is required.",
        input: reportInput,
        async run(input) {
          const held = current.get(sessionId);
          if (!held) return jsonOutcome({ accepted: false, reason: "这一轮不属于 Goal，不需要汇报" });
          held.report = normalizeGoalReport(input);
          return jsonOutcome({ accepted: true, iteration: held.goal.iteration, status: held.report.status });
        },
      }),
  };
}

/** What claims to be done without a proof counts as a turn that has brought nothing. */
function normalizeGoalReport({ status, ...report }: z.output<typeof reportInput>): GoalTurnResult {
  const summary = report.summary.trim();
  const evidence = report.evidence.map((item) => item.trim()).filter(Boolean);
  if (summary && (status !== "complete" || evidence.length > 0))
    return { status, outcome: "success", summary, evidence };
  return { status: "continue", outcome: "failed", summary, evidence, error: "Goal 报告格式无效或缺少真实证据" };
}

function resultOf(completion: RunCompletion | undefined, report: GoalTurnResult | undefined): GoalTurnResult {
  const silent = { status: "continue" as const, evidence: [] };
  const failed = (error: string) => ({ ...silent, outcome: "failed" as const, summary: error, error });
  if (!completion) return { ...failed("运行没有产生终态"), hindrance: "passing" };
  const { outcomeStatus = "completed", endReason = "completed", resultErrors = [], messages } = completion;
  if (outcomeStatus === "stopped") return { ...silent, outcome: "stopped", summary: "用户已停止 Goal" };
  // The goal may have been reached with the last reply that the turn had.
  if (AT_LIMIT.includes(endReason) && report?.status === "complete") return report;
  // A reply was too long: there is more to do, and a next turn to do it in.
  if (outcomeStatus === "failed" && endReason !== "max_tokens") {
    const failure = failed(resultErrors[0] ?? "Goal 本轮执行失败");
    if (errorCodeOf(completion) === "empty_output") return failure;
    return { ...failure, hindrance: hasFailedForNow(completion) ? "passing" : "lasting" };
  }
  if (report) return report;
  switch (activityIn(messages)) {
    case "progress":
      return { ...silent, outcome: "success", summary: "本轮已推进，未提交汇报" };
    case "nothing":
      return failed("本轮没有任何输出或工具调用");
    case "failures":
      return failed("本轮工具调用全部失败");
  }
}

function activityIn(messages: readonly SDKMessage[]): "progress" | "nothing" | "failures" {
  const blocks = messages.flatMap((message) =>
    (message.type === "assistant" || message.type === "user") && Array.isArray(message.message.content)
      ? message.message.content.map((block) => ({ ...block, from: message.type }))
      : [],
  );
  const reportName = fullToolName(GOAL_REPORT_TOOL);
  const calls = new Set(
    blocks.flatMap((block) => (block.type === "tool_use" && block.name !== reportName ? block.id : [])),
  );
  if (calls.size === 0) {
    const isText = blocks.some((block) => block.from === "assistant" && block.type === "text" && block.text.trim());
    return isText ? "progress" : "nothing";
  }
  const results = blocks.flatMap((block) =>
    block.type === "tool_result" && calls.has(block.tool_use_id) ? block : [],
  );
  return results.length > 0 && results.every((block) => block.is_error) ? "failures" : "progress";
}

/** A turn that has waited for background work has asked the model several times. */
export function usageOf(messages: readonly SDKMessage[]): GoalUsage | undefined {
  const counted = messages.flatMap((message) => usageToldBy(message) ?? []);
  if (counted.length === 0) return undefined;
  const sum = (...counts: (number | undefined)[]) =>
    counts.reduce<number>(
      (total, count = 0) => total + (count > 0 && Number.isFinite(count) ? Math.round(count) : 0),
      0,
    );
  const inputTokens = sum(
    ...counted.flatMap((usage) => [
      usage.input_tokens,
      usage.cache_read_input_tokens,
      usage.cache_creation_input_tokens,
    ]),
  );
  const outputTokens = sum(...counted.map((usage) => usage.output_tokens));
  return { inputTokens, outputTokens, totalTokens: inputTokens + outputTokens };
}
