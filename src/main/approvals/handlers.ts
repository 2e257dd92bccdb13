/*
 * Lets the page list the requests that runs are waiting on, and answer them. Each answer first
 * goes through `answered`, which finds its run and request or throws; the handler then settles the
 * request through that run. The runs themselves hold what is waiting, and `runs` is walked anew
 * for each message, so it must be a collection that can be iterated repeatedly.
 */
import type { PageMessages } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import type { PendingRequests } from "@riziro/shared/messages";
import { REFUSED_BY_PERSON } from "@riziro/shared/permissions";
import { allow, type GuardedRun } from "./run-guard";
import { refuse, type RequestEvent } from "./waiting-calls";

type RequestOf<Type> = Extract<RequestEvent, { type: Type }>["request"];

function requestsOf<Type extends RequestEvent["type"]>(run: GuardedRun, type: Type): RequestOf<Type>[] {
  return run.waiting.list().flatMap((asked) => (asked.type === type ? [asked.request as RequestOf<Type>] : []));
}

export function pendingRequestsOf(runs: Iterable<GuardedRun>): PendingRequests {
  // Walked three times below, which an iterator that can be used once would not survive.
  const all = [...runs];
  return structuredClone({
    permissions: all.flatMap((run) => requestsOf(run, "permission_request")),
    askUsers: all.flatMap((run) => requestsOf(run, "ask_user_request")),
    exitPlans: all.flatMap((run) => requestsOf(run, "exit_plan_mode_request")),
  });
}

/** An answer that is not taken fails, so that the page does not take the request off the screen. */
export function registerApprovalHandlers(messages: Pick<PageMessages, "handle">, runs: Iterable<GuardedRun>): void {
  function answered<Type extends RequestEvent["type"]>(type: Type, response: unknown) {
    // Anything but a record leaves the three ids undefined, so that it ends in the error below
    // instead of failing here.
    const { requestId, sessionId, runId } = isRecord(response) ? response : {};
    for (const run of runs) {
      const request = requestsOf(run, type).find((waiting) => waiting.requestId === requestId);
      if (request && request.sessionId === sessionId && request.runId === runId) return { run, request };
    }
    throw new Error("这个请求已经结束，无需再回答");
  }

  messages.handle("agent:get-pending-requests", () => pendingRequestsOf(runs));

  messages.handle("agent:permission:respond", (_, response) => {
    const { run, request } = answered("permission_request", response);
    // Any behavior other than "allow" refuses, and only a literal `true` makes the permission
    // lasting.
    if (response.behavior === "allow") run.permit(request, response.alwaysAllow === true);
    else run.waiting.settle(request.requestId, refuse(REFUSED_BY_PERSON));
  });

  messages.handle("agent:ask-user:respond", (_, response) => {
    const { run, request } = answered("ask_user_request", response);
    const { answers } = response;
    // Thrown before anything is settled, so the request goes on waiting and can be answered again.
    // An empty record passes.
    if (!isRecord(answers) || !Object.values(answers).every((answer) => typeof answer === "string")) {
      throw new Error("回答的格式无效");
    }
    run.waiting.settle(request.requestId, allow({ ...request.toolInput, answers }));
  });

  messages.handle("agent:exit-plan-mode:respond", (_, response) => {
    const { run, request } = answered("exit_plan_mode_request", response);
    const { action, feedback } = response;
    if (action === "approve_auto") return run.approvePlan(request, "bypassPermissions");
    if (action === "approve_edit") return run.approvePlan(request, "auto");
    // "  shorter " becomes "shorter"; blank or missing feedback falls back to the general wish.
    const wish = (typeof feedback === "string" && feedback.trim()) || "用户要求修改计划";
    const reason = action === "deny" ? "用户拒绝了计划" : action === "feedback" ? wish : "未知操作";
    run.waiting.settle(request.requestId, refuse(reason));
  });
}
