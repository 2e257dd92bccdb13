/*
 * Turns a task's status and the host's records of it into what the interface shows. taskLooks
 * covers each status with an icon, a label and a tone. describeTaskHarnessState adds a single
 * badge, a list of notes and whether the person may continue the task by hand.
 */
import type { HarnessTaskView, TaskGraphNode, TaskStatus } from "@riziro/shared/messages";
import { Circle, CircleCheck, CircleMinus, CircleX, LoaderCircle, type LucideIcon } from "lucide-react";

export const taskLooks: Record<TaskStatus, { Icon: LucideIcon; label: string; tone: string }> = {
  pending: { Icon: Circle, label: "待处理", tone: "text-muted-foreground" },
  in_progress: { Icon: LoaderCircle, label: "进行中", tone: "text-primary" },
  completed: { Icon: CircleCheck, label: "已完成", tone: "text-success" },
  failed: { Icon: CircleX, label: "失败", tone: "text-danger" },
  cancelled: { Icon: CircleMinus, label: "已取消", tone: "text-muted-foreground" },
};

export interface HarnessState {
  badge?: { label: string; tone: "success" | "warning" | "danger" | "primary" | "neutral" };
  /**
   * Holds no empty entries, and its order is the order of display: pause, assurance, last fact,
   * candidate.
   */
  notes: string[];
  canManuallyContinue: boolean;
}

/**
 * Partial, because a state may have no badge; a lookup that finds nothing leads to no badge.
 */
const executionBadges: Partial<Record<string, string>> = {
  running: "执行中",
  compacting: "压缩中",
  retrying: "重试中",
};
const assuranceBadges: Partial<Record<string, HarnessState["badge"]>> = {
  verified: { label: "已验证", tone: "success" },
  pending: { label: "待验证", tone: "warning" },
  failed: { label: "验证失败", tone: "danger" },
  waived: { label: "已接受风险", tone: "neutral" },
};

/** As the books call them. */
const pauseReasons: Partial<Record<string, string>> = {
  user_stop: "由你停止",
  parent_cancel: "随派发它的会话停止",
  delegation_cancel: "由派发它的会话停止",
  stopped: "因 Riziro 退出而停止",
};

/** What the host's books say of a task. */
export function describeTaskHarnessState(
  { id, status }: Pick<TaskGraphNode, "id" | "status">,
  view: HarnessTaskView | null,
): HarnessState {
  // The own-property check keeps an id such as "constructor" from finding something inherited from
  // the object's prototype.
  const task = view && Object.hasOwn(view.tasks, id) ? view.tasks[id] : undefined;
  if (!task) return { notes: [], canManuallyContinue: false };
  const { assurance, execution, lastFactSummary, shadowCandidate: candidate } = task;
  // The pause belongs to the session's goal, so it marks just the task that is active in it.
  const isPaused = view?.goal?.state === "paused" && view.goal.activeTaskId === id;
  const working = executionBadges[execution?.state ?? ""];
  // One badge has to do, so pause goes before assurance and assurance before execution. A running
  // task with assurance "pending" shows 待验证, not 执行中; an assurance state without an entry lets the
  // execution state through.
  const badge: HarnessState["badge"] = isPaused
    ? { label: "已暂停", tone: "neutral" }
    : (assuranceBadges[assurance?.state ?? ""] ?? (working ? { label: working, tone: "primary" } : undefined));
  const isVerification = candidate?.action === "required_verification";
  // The books keep what was proposed when the task had not begun.
  const isOpen = isVerification || status === "pending";
  return {
    ...(badge && { badge }),
    notes: [
      isPaused && (pauseReasons[view.goal?.pauseReason ?? ""] ?? "任务链已暂停"),
      assurance?.reason,
      lastFactSummary,
      candidate && isOpen && `后续${isVerification ? "验证" : "任务"}候选（shadow，未执行）：${candidate.reason}`,
    ].filter((note): note is string => Boolean(note)),
    canManuallyContinue: candidate?.canManuallyContinue === true,
  };
}
