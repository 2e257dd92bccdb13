/** What a goal leaves behind when it comes to a standstill: words in the conversation, and a todo when it needs help. */
import { createHash } from "node:crypto";
import type { PlanningStore } from "@riziro/storage/planning";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { CUT_OFF_GOAL, GOAL_STATUS_LABELS, TAKEN_BACK, type AgentGoal, type GoalStatus } from "@riziro/shared/goals";
import { draftInWords } from "@riziro/shared/quotes";
import type { Sessions } from "../../workplace/sessions";

interface OutcomePorts {
  sessions: Pick<Sessions, "getSession" | "appendMessages">;
  todos: Pick<PlanningStore, "createTodo" | "updateTodo">;
}

/**
 * A goal that is active, stopping or paused gets no message in the conversation.
 */
const TOLD: readonly GoalStatus[] = ["completed", "blocked", "failed", "budget_limited", "stopped"];

const isCleared = ({ reasonCode }: AgentGoal) => reasonCode === "cleared";
const todoOf = ({ id, blockedTodoId = `goal-${id}` }: AgentGoal) => blockedTodoId;
/** The same for all that is said of a goal until its status changes. */
const outcomeKeyOf = ({ id, lifecycle }: AgentGoal) => `${id}:${lifecycle.at(-1)?.revision ?? 0}`;

export function createOutcomeRecords({ sessions, todos }: OutcomePorts) {
  // Lives in memory and starts empty with the host, which is why `skip` exists: it marks what was
  // told before.
  const done = new Set<string>();

  /** What fails is tried again with the goal's next news. */
  function once(step: "result" | "todo", goal: AgentGoal, record: (goal: AgentGoal) => void): void {
    const key = `${step}:${outcomeKeyOf(goal)}`;
    if (done.has(key)) return;
    try {
      record(goal);
      // Comes after the record, so that a throw leaves the key out and the next `keep` tries
      // again. A record that returns early, having nothing to say, counts as done too.
      done.add(key);
    } catch (error) {
      console.error("[goal] 会话状态同步失败", error);
    }
  }

  function tellResult(goal: AgentGoal): void {
    if (!TOLD.includes(goal.status) || isCleared(goal) || !sessions.getSession(goal.sessionId)) return;
    const text = goal.reasonDetail || goal.lastSummary;
    if (text) sessions.appendMessages(goal.sessionId, [resultMessage(goal, text)]);
  }

  function keepTodo(goal: AgentGoal): void {
    const { status, stopReason, lastSummary, sessionId } = goal;
    const id = todoOf(goal);
    if (status === "blocked") {
      const session = sessions.getSession(sessionId);
      const reason = stopReason || lastSummary || "需要输入";
      const notes = [
        `会话：${session?.title || sessionId}`,
        `阻塞原因：${reason}`,
        "处理后可回到该会话执行 /goal resume 继续。",
      ].join("\n");
      if (todos.updateTodo({ id, status: "open", notes: `最新阻塞原因：${reason}` })) return;
      const title = `[Goal 受阻] ${draftInWords(goal.goal).slice(0, 60)}`;
      todos.createTodo({ title, notes, priority: "high", workspaceId: session?.workspaceId, sessionId }, id);
      return;
    }
    const notes = isCleared(goal) ? "关联 Goal 已由用户清除；历史已归档。" : endings[status];
    if (notes) todos.updateTodo({ id, status: "completed", notes });
  }

  function skip(goal: AgentGoal): void {
    for (const step of ["result", "todo"]) done.add(`${step}:${outcomeKeyOf(goal)}`);
  }

  return {
    keep(goal: AgentGoal): void {
      once("result", goal, tellResult);
      once("todo", goal, keepTodo);
    },
    /** Also phones read it in the conversation. */
    tellCutOff: (goal: AgentGoal): void =>
      void sessions.appendMessages(goal.sessionId, [resultMessage({ ...goal, lastEvidence: [] }, CUT_OFF_GOAL)]),
    /** An earlier host has done it. */
    skip,
    /** It stands again where it stood before: the conversation tells of that already. */
    putBack(goal: AgentGoal): void {
      skip(goal);
      if (goal.status === "paused") todos.updateTodo({ id: todoOf(goal), status: "completed", notes: TAKEN_BACK });
      else keepTodo(goal);
    },
  };
}

const endings: Partial<Record<GoalStatus, string>> = {
  active: "Goal 已恢复执行",
  completed: "Goal 已完成",
  budget_limited: "Goal 已达到预算上限",
  failed: "Goal 已失败",
  stopped: "Goal 已停止",
};

function resultMessage(goal: AgentGoal, text: string): SDKMessage {
  const { status, lastEvidence: evidence = [], updatedAt } = goal;
  const key = outcomeKeyOf(goal);
  // Without evidence the second entry is `false` and is filtered out before the joining, which
  // leaves no blank paragraph behind.
  const lines = [
    `Goal ${GOAL_STATUS_LABELS[status]}\n\n${text}`,
    evidence.length > 0 && `证据：\n${evidence.map((item) => `- ${item}`).join("\n")}`,
  ];
  return {
    type: "assistant",
    message: { content: [{ type: "text", text: lines.filter(Boolean).join("\n\n") }] },
    parent_tool_use_id: null,
    uuid: uuidFrom(key),
    _createdAt: updatedAt,
    _goalVisibleResult: true,
    _goalResultKey: key,
  };
}

/**
 * The same key gives the same id, so a message built again for one outcome can be recognised. The
 * first 32 hex digits are used; the 13th and 17th give way to 5 and 8, the version and variant
 * digits of a UUID.
 */
function uuidFrom(key: string): string {
  const hash = createHash("sha256").update(key).digest("hex");
  return hash.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, "$1-$2-5$3-8$4-$5");
}
