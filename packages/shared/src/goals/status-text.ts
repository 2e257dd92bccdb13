/** A goal's state in words, the same in every view. */
import type { PersonRequest, RequestKind } from "../messages";
import { requestsInSight } from "../permissions/requests-on-wire";
import { meaningOf } from "../permissions/said-words";
import { draftInWords } from "../quotes";
import { shortened } from "../shortened";
import type { AgentGoal, GoalLifecycleEntry, GoalReasonCode, GoalStatus } from "./goal";
import { goalReasonCode } from "./lifecycle";
import { exhaustedGoalBudgets } from "./controls";
import { durationText } from "../duration-text";

export const GOAL_STATUS_LABELS: Readonly<Record<GoalStatus, string>> = {
  active: "进行中",
  stopping: "正在停止",
  paused: "已暂停",
  blocked: "需要输入",
  failed: "执行失败",
  budget_limited: "预算已耗尽",
  stopped: "已停止",
  completed: "已完成",
};

const reasonLabels: Readonly<Record<GoalReasonCode, string>> = {
  created: "由你创建",
  resumed: "恢复执行",
  user_pause: "由你暂停",
  user_stop: "由你停止",
  user_interrupt: "由你打断",
  app_restart: "Riziro 退出或重启",
  retry_exhausted: "多次重试仍然出错",
  run_error: "运行出错",
  blocked: "需要你的输入",
  failed: "连续没有进展",
  budget_limited: "预算已耗尽",
  completed: "目标已完成",
  cleared: "由你清除",
  unknown: "原因未知",
};

export function goalTransitionReason({ reason, detail }: GoalLifecycleEntry): string {
  const isTold = !detail || detail === reason;
  return isTold ? reasonLabels[reason] : `${reasonLabels[reason]}：${detail}`;
}

/** Why a goal rests whose last turns went with a rewind. */
export const TAKEN_BACK = "对话已回退";

const GO_ON = /继续|繼續|接着|接著|恢复|恢復|continue|go\s*on|resume/i;
const goesOn = (said: string) => meaningOf(said) === "yes" && GO_ON.test(said.normalize("NFKC"));

/** "好了" and "2" tell an agent what it has asked for. "嗯？" does not, and a no does not have it go on. */
function tellsAgent(said: string): boolean {
  const meaning = meaningOf(said);
  return meaning === "unclear" ? !/[?？吗]\s*$/.test(said) : meaning !== "no" && meaning !== "wait";
}

/**
 * The agent waits for a word of the person, and takes the next one for it. What has broken off by itself waits for a
 * "继续": whoever is away has nothing else to resume it with. What they have paused or stopped themselves stays so until they
 * resume it.
 */
export function resumesWithMessage(goal: AgentGoal, said?: string): boolean {
  const { status } = goal;
  const reason = goalReasonCode(goal);
  const isWaiting = status === "blocked" || (status === "paused" && reason === "user_interrupt");
  const isTakenBack = status === "paused" && goal.reasonDetail === TAKEN_BACK;
  const isBrokenOff = isBroken(goal) || status === "failed" || isCutOff(goal) || isTakenBack;
  const hasWord = said === undefined ? isWaiting : isWaiting ? tellsAgent(said) : isBrokenOff && goesOn(said);
  return hasWord && exhaustedGoalBudgets(goal).length === 0;
}

/** The end of the program has paused it. */
export const isCutOff = (goal: AgentGoal): boolean =>
  goal.status === "paused" && goalReasonCode(goal) === "app_restart";

/** Nothing more happens before they have done something. */
export const needsPerson = (goal: AgentGoal): boolean =>
  ["blocked", "budget_limited", "failed"].includes(goal.status) || isBroken(goal);

const isBroken = (goal: AgentGoal) =>
  goal.status === "paused" && ["retry_exhausted", "run_error"].includes(goalReasonCode(goal));

/** The time that its turns took, with the one in progress. */
export const goalElapsedMs = ({ elapsedMs = 0, turnStartedAt }: AgentGoal, now: number): number =>
  elapsedMs + (turnStartedAt === undefined ? 0 : Math.max(0, now - turnStartedAt));

/** When its next turn begins by itself, after a failure or a rest. */
export const goalGoesOnAt = (goal: AgentGoal | null | undefined): number | undefined =>
  goal?.status === "active" && !goal.waiting ? (goal.retry ?? goal.idleCheckin)?.nextAt : undefined;

/** Another of its turns follows by itself, or the goal tells why none does. Otherwise whatever ends in its session is news. */
export const isPursued = ({ status, waiting, idleCheckin }: AgentGoal): boolean =>
  status === "stopping" || (status === "active" && waiting !== "plan_mode" && !idleCheckin?.paused);

const awaited: Readonly<Record<RequestKind, string>> = {
  question: "等待你的回答",
  permission: "等待审批",
  plan: "等待审批",
};

/** `pending`: what its session waits for the person to answer. */
export function goalStatusText(goal: AgentGoal, pending: readonly PersonRequest[], now: number): string {
  const { status, retry, idleCheckin } = goal;
  const label = GOAL_STATUS_LABELS[status];
  const until = (time: number) => durationText(Math.max(0, time - now));
  if (status === "active") {
    const [asked] = requestsInSight(pending);
    if (asked) return awaited[asked.request.kind];
    if (goal.waiting === "plan_mode") return "计划模式中，切换为可执行模式后自动继续";
    if (goal.waiting === "children") return "等待子会话完成";
    if (goal.activeRunId) return label;
    if (retry) return `运行出错，${until(retry.nextAt)}后第 ${retry.attempt} 次重试`;
    if (idleCheckin?.paused) return "空闲自检已暂停 · 发消息即可继续";
    if (idleCheckin?.nextAt === undefined) return "等待会话空闲";
    const ordinal = idleCheckin.count > 0 ? `（第 ${idleCheckin.count + 1} 次）` : "";
    return `空闲中，${until(idleCheckin.nextAt)}后自动继续${ordinal}`;
  }
  if (resumesWithMessage(goal)) {
    return `${label} · ${status === "blocked" ? "发消息补充后自动继续" : "发消息即可继续"}`;
  }
  return isCutOff(goal) ? `${label} · 重启后待恢复` : label;
}

const noticeTitles: Partial<Record<GoalStatus, string>> = {
  completed: "Goal 已完成",
  blocked: "Goal 受阻，等待你的输入",
  budget_limited: "Goal 预算已耗尽",
  failed: "Goal 执行失败",
};

/** What the person is told when a goal comes to this state; nothing of what they did themselves. */
export function goalAttentionNotice(goal: AgentGoal): { title: string; body: string } | undefined {
  const reason = goalReasonCode(goal);
  if (reason === "cleared" || reason === "user_stop" || goal.stopReason === "cleared") return undefined;
  const title = isBroken(goal) ? "Goal 已暂停，需要你处理" : noticeTitles[goal.status];
  return title ? { title, body: goal.lastSummary || goal.stopReason || goal.goal } : undefined;
}

const MOST_OF_GOAL = 100;
const waysOn: Partial<Record<GoalStatus, string>> = {
  blocked: "在这里回复，它就接着做。",
  paused: "发送“继续”，它就接着做。",
  failed: "发送“继续”，它就再试。",
  budget_limited: "在电脑上提高预算后才能继续。",
};

export const CUT_OFF_GOAL = "Riziro 退出或重启过，Goal 停在这里。发送“继续”接着做。";

/** The news of a goal for who follows it in a chat, where no bar shows how it stands. */
export function goalNewsInChat(goal: AgentGoal): string | undefined {
  const notice = isCutOff(goal) ? { title: "Goal 已暂停", body: CUT_OFF_GOAL } : goalAttentionNotice(goal);
  if (!notice) return undefined;
  const isOver = goal.status === "completed";
  const how = isCutOff(goal) ? "" : (waysOn[goal.status] ?? "");
  const evidence = isOver ? (goal.lastEvidence ?? []).map((item) => `- ${item}`) : [];
  const objective = shortened(draftInWords(goal.goal), MOST_OF_GOAL);
  return [`${isOver ? "🏁" : "⏸️"} ${notice.title}：${objective}`, notice.body, ...evidence, how]
    .filter(Boolean)
    .join("\n");
}
