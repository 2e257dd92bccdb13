/** What is said to the calls that wait, by the person or by the agent that has handed on the work. */
import { isRecord } from "@riziro/shared";
import type {
  AnswerTo,
  PersonAnswer,
  PersonRequest,
  RequestIds,
  RequestKind,
  RequestOf,
} from "@riziro/shared/messages";
import { REFUSED_BY_PERSON } from "@riziro/shared/permissions";
import type { ParentAnswer, ParentAnswerOutcome } from "./interface";
import { allow, type GuardedRun } from "./run-guard";
import { refuse } from "./waiting-calls";

/**
 * The copy keeps a reader from changing the requests that the runs still hold.
 */
export const requestsOf = (runs: Iterable<GuardedRun>): PersonRequest[] =>
  structuredClone([...runs].flatMap((run) => run.waiting.list()));

function askedIn<Kind extends RequestKind>(runs: Iterable<GuardedRun>, kind: Kind, asked: unknown) {
  const { requestId, sessionId, runId } = isRecord(asked) ? asked : {};
  for (const run of runs) {
    // A request with the right id and kind that belongs to another session or run is passed over,
    // and the search goes on with the next run.
    const request = run.waiting.list().find((waiting) => waiting.kind === kind && waiting.requestId === requestId);
    if (request?.sessionId === sessionId && request?.runId === runId)
      return { run, request: request as RequestOf<Kind> };
  }
  return undefined;
}

/** The parent's turn waits for this call, so its rights are those of this moment. */
export function answerAsParent(
  runs: ReadonlySet<GuardedRun>,
  parentSessionId: string,
  asked: RequestIds,
  answer: ParentAnswer,
): ParentAnswerOutcome {
  // The parent gets a note as a normal result where `answerAsPerson` throws.
  const gone = { answered: false, note: "这个请求已经结束，无需再回答" };
  if ("answers" in answer) {
    const found = askedIn(runs, "question", asked);
    if (!found) return gone;
    const { run, request } = found;
    if (run.isForPersonAlone(request.requestId)) return { answered: false, note: "这个提示要由用户自己确认" };
    // An answer under another key would reach the child as none.
    const missing = request.questions.filter(({ question }) => !answer.answers[question]?.trim());
    // Blank counts as missing: for "A?" and "B?", the answers "x" and " " bring back 「B?」. Nothing
    // is settled, so the question keeps waiting and the parent can answer again.
    if (missing.length > 0) {
      const questions = missing.map(({ question }) => `「${question}」`).join("、");
      return { answered: false, note: `answers 要以问题原文为键，并回答每一个问题。还缺：${questions}` };
    }
    // The call goes on with its own input, to which the answers are added.
    run.waiting.settle(request.requestId, allow({ ...request.toolInput, answers: answer.answers }));
    return { answered: true };
  }
  // May be undefined when the parent has no run here. Then it can still deny, but both checks of
  // its rights below fail, so it can allow nothing.
  const parent = [...runs].find(({ sessionId }) => sessionId === parentSessionId);
  // An answer with `behavior` does not tell whether it is for a plan or a permission, so both
  // kinds are tried in turn.
  const planned = askedIn(runs, "plan", asked);
  if (planned) {
    const { run, request } = planned;
    // Denying needs no rights, so it comes before the check of the parent's mode.
    if (answer.behavior === "deny") {
      run.waiting.settle(request.requestId, refuse(answer.feedback?.trim() || "父会话的 Agent 要求修改计划"));
      return { answered: true };
    }
    if (parent?.permissionMode() !== "bypassPermissions") {
      return { answered: false, note: "计划要由用户批准，不能代为批准；它已在用户界面等待用户决定" };
    }
    run.approvePlan(request, "bypassPermissions", { isForTurn: true });
    return { answered: true };
  }
  const found = askedIn(runs, "permission", asked);
  if (!found) return gone;
  const { run, request } = found;
  if (answer.behavior === "deny") {
    run.waiting.settle(request.requestId, refuse("父会话的 Agent 拒绝了这次调用"));
    return { answered: true };
  }
  if (!parent?.mayAllow(run, request)) {
    return { answered: false, note: "这次调用在父会话里同样需要用户批准，不能代为允许；请求已在用户界面等待用户决定" };
  }
  // `false` means for this call only; a lasting allowance comes only from the person's answer.
  run.permit(request, false);
  return { answered: true };
}

/** What it may hold comes from pages, phones and chats. */
const answered: {
  /**
   * Typed over all kinds, so a new `RequestKind` does not compile until it has its entry.
   */
  readonly [Kind in RequestKind]: (run: GuardedRun, request: RequestOf<Kind>, answer: AnswerTo[Kind]) => void;
} = {
  permission(run, request, { behavior, alwaysAllow }) {
    // Only the exact "allow" permits, and only a real `true` makes it last: "true" or 1 allows
    // just this once.
    if (behavior === "allow") run.permit(request, alwaysAllow === true);
    else run.waiting.settle(request.requestId, refuse(REFUSED_BY_PERSON));
  },

  question(run, request, { answers }) {
    // Throws before anything is settled, so the call keeps waiting for a well-formed answer.
    if (!isRecord(answers) || !Object.values(answers).every((answer) => typeof answer === "string")) {
      throw new Error("回答的格式无效");
    }
    run.waiting.settle(request.requestId, allow({ ...request.toolInput, answers }));
  },

  plan(run, request, { action, feedback }) {
    if (action === "approve_auto") return run.approvePlan(request, "bypassPermissions");
    if (action === "approve_edit") return run.approvePlan(request, "auto");
    // Feedback that is blank or no string falls back to a general wish. An action that is not
    // known refuses the plan too.
    const wish = (typeof feedback === "string" && feedback.trim()) || "用户要求修改计划";
    const reason = action === "deny" ? "用户拒绝了计划" : action === "feedback" ? wish : "未知操作";
    run.waiting.settle(request.requestId, refuse(reason));
  },
};

export function answerAsPerson(runs: Iterable<GuardedRun>, answer: PersonAnswer): void {
  const found = askedIn(runs, answer.kind, answer);
  if (!found) throw new Error("这个请求已经结束，无需再回答");
  // TypeScript cannot tie the handler to its request, but both were chosen by the same
  // `answer.kind`.
  answered[answer.kind](found.run, found.request as never, answer as never);
}
