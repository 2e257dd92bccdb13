/** What follows from the facts when a turn has ended: whether its task is proven, and what should come next. */
import { getReadyTasks, getTaskVerificationContract } from "@riziro/project-core";
import { writtenPath } from "@riziro/storage/files";
import type { TaskGraph, TaskGraphNode } from "@riziro/shared/messages";
import type { Candidate, ToolFact, Verification } from "./events";
import type { HarnessGoal } from "./snapshot";
import { verificationCriterionKey } from "./tool-facts";

/** The facts of one task, oldest first, since its last change of a file: a change undoes every earlier proof. */
function freshFactsOf(taskId: string | undefined, facts: Iterable<ToolFact>): ToolFact[] {
  const own = [...facts].filter((fact) => fact.taskId === taskId).sort((a, b) => a.timestamp - b.timestamp);
  return own.slice(own.findLastIndex(({ kind, outcome }) => kind === "file_mutation" && outcome === "success") + 1);
}

interface VerificationInput {
  task: TaskGraphNode;
  previous: Verification | undefined;
  facts: Iterable<ToolFact>;
  /** Where relative paths begin. */
  cwd: string;
}

export function evaluateTaskVerification({ task, previous, facts, cwd }: VerificationInput): Verification {
  const evidence = new Set<string>();
  const verdict = (state: Verification["state"], reason: string, ids: Iterable<string> = evidence) => ({
    state,
    reason,
    evidenceFactIds: [...ids],
  });
  if (previous?.state === "waived") return verdict("waived", previous.reason, previous.evidenceFactIds);
  const { required, explicitCriteria, artifacts } = getTaskVerificationContract(task);
  if (!required) return verdict("not_required", "任务未声明可确定验证契约");
  if (!explicitCriteria.every(verificationCriterionKey)) return verdict("pending", "存在无法确定性匹配的 @verify 契约");

  const fresh = freshFactsOf(task.id, facts);
  const lastCheck = fresh.findLast(({ kind }) => kind === "verification_command");
  if (lastCheck?.outcome === "failure") return verdict("failed", "最近一次相关验证命令失败", [lastCheck.id]);
  for (const artifact of artifacts) {
    const readBack = fresh.findLast(
      ({ kind, outcome, subject: { path = "" } }) =>
        kind === "file_read" && outcome === "success" && writtenPath(cwd, path) === writtenPath(cwd, artifact),
    );
    if (!readBack) return verdict("pending", `缺少产物读回证据: ${artifact}`);
    evidence.add(readBack.id);
  }
  for (const criterion of explicitCriteria) {
    const key = verificationCriterionKey(criterion);
    // The check's last run counts: one that passed says nothing once the same check has failed.
    const check = fresh.findLast(({ subject }) => subject.commandHash === key);
    if (check?.outcome !== "success") return verdict("pending", `缺少验证证据: ${criterion}`);
    evidence.add(check.id);
  }
  return verdict("verified", "工具事实满足已声明验证契约");
}

interface Standing {
  graph: TaskGraph;
  goal: HarnessGoal;
  /** Of the goal's active task. */
  assurance: Verification | undefined;
}

const isUnproven = (assurance: Verification | undefined): assurance is Verification =>
  assurance?.state === "pending" || assurance?.state === "failed";
const isFailedCheck = ({ kind, outcome }: ToolFact) => kind === "verification_command" && outcome === "failure";

/** Such a candidate is only ever proposed: nothing acts on it but the person. */
export function proposeGovernorCandidate(
  { graph, goal, assurance }: Standing,
  facts: ToolFact[],
): Candidate | undefined {
  if (goal.state !== "active") return undefined;
  const { activeTaskId: taskId } = goal;
  const verify = { taskId, action: "required_verification" } as const;
  const inShadow = { blockedReason: "shadow_mode", estimatedPromptChars: 240 } as const;
  if (goal.policy.permissionMode !== "bypassPermissions") {
    const fingerprint = `permission:${taskId ?? "graphless"}`;
    const reason = "当前权限模式不允许自主候选";
    return { ...verify, reason, blockedReason: "permission_mode", estimatedPromptChars: 0, fingerprint };
  }
  if (taskId && isUnproven(assurance)) {
    // With nothing changed, the check would fail again.
    if (freshFactsOf(taskId, facts).some(isFailedCheck)) return undefined;
    const lastFailure = facts.findLast((fact) => fact.taskId === taskId && isFailedCheck(fact));
    const fingerprint = `verify:${taskId}:${assurance.state}:${lastFailure?.id ?? "pending"}`;
    return { ...verify, reason: assurance.reason, ...inShadow, fingerprint };
  }
  const next = getReadyTasks(graph).find(({ id }) => id !== taskId);
  if (!next) return undefined;
  const reason = `下游任务已就绪: ${next.subject}`;
  return { taskId: next.id, action: "ready_task", reason, ...inShadow, fingerprint: `ready:${next.id}` };
}

/** After a turn that ended well: no task is left to do or to prove. A goal without tasks was that one request. */
export function isGoalReached({ graph, assurance }: Standing): boolean {
  const isOver = ({ status }: TaskGraphNode) => status === "completed" || status === "cancelled";
  return Object.values(graph.nodes).every(isOver) && !isUnproven(assurance);
}
