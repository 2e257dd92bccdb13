/** The calls of one run that wait for the person. Each ends once: by an answer, a new verdict, an abort or the run's end. */
import type { PermissionDecision } from "@riziro/agent-core/contract";
import { messageOf } from "@riziro/shared";
import type { PersonRequest, RequestEvent, RequestKind } from "@riziro/shared/messages";
import type { RunToGuard } from "./interface";

/**
 * Holds the open requests of a run in a Map, whose insertion order is the order of asking, and
 * gives each caller a promise for the decision. Waiting adds the entry, then tells the ledger,
 * then the page. Settling removes it, sets the ledger right, and then resolves the promise and
 * reports the end.
 */
export interface WaitingCalls {
  wait(request: PersonRequest, signal: AbortSignal): Promise<PermissionDecision>;
  /** Oldest first. */
  list(): PersonRequest[];
  /** Gives what the call was told, which is a refusal when the ledger could not follow. */
  settle(requestId: string, decision: PermissionDecision): PermissionDecision | undefined;
  /** The ledger hears nothing of it: the run is about to end. */
  refuseAll(message: string): void;
}

export const ABORTED = "操作已中止";
export const refuse = (message: string): PermissionDecision => ({ behavior: "deny", message });

const subjects: Readonly<Record<RequestKind, string>> = { permission: "权限", question: "问答", plan: "计划审批" };
const sendings: Readonly<Record<RequestKind, string>> = { ...subjects, permission: "权限请求", question: "问答请求" };

export function createWaitingCalls(ledger: RunToGuard["ledger"], emit: (event: RequestEvent) => void): WaitingCalls {
  const waiting = new Map<string, { request: PersonRequest; end(decision: PermissionDecision): void }>();

  function settle(requestId: string, given: PermissionDecision): PermissionDecision | undefined {
    const call = waiting.get(requestId);
    if (!call) return undefined;
    // Removed before the ledger is touched, so an abort or a second answer that comes later gets
    // undefined.
    waiting.delete(requestId);
    let decision = given;
    try {
      ledger.resume(requestId);
      // Others may still wait after this resume, so the ledger is put back on the newest: with a
      // and b open, settling a gives "resume a", "wait b".
      const newest = [...waiting.keys()].at(-1);
      if (newest) ledger.wait(newest);
    } catch (error) {
      // A refusal keeps its own message; an approval turns into a refusal, so no call goes ahead
      // on a ledger that failed to follow.
      if (given.behavior === "allow")
        decision = refuse(`${subjects[call.request.kind]}恢复记账失败：${messageOf(error)}`);
    }
    call.end(decision);
    return decision;
  }

  return {
    settle,
    list: () => [...waiting.values()].map(({ request }) => request),

    wait(request, signal) {
      if (signal.aborted) return Promise.resolve(refuse(ABORTED));
      const { kind, requestId } = request;
      const { promise, resolve } = Promise.withResolvers<PermissionDecision>();
      const abort = () => settle(requestId, refuse(ABORTED));
      signal.addEventListener("abort", abort);
      // Entered before the ledger and the page are told, since the catch below ends the call
      // through settle, which has to find it.
      waiting.set(requestId, {
        request,
        end(decision) {
          signal.removeEventListener("abort", abort);
          resolve(decision);
          // The decision is already out here; a throw would keep refuseAll from ending the calls
          // after this one.
          try {
            emit({ type: "settled", kind, requestId, behavior: decision.behavior });
          } catch (error) {
            console.warn("[Agent 权限] 请求的结束未能通知页面:", messageOf(error));
          }
        },
      });
      try {
        ledger.wait(requestId);
        emit({ type: "asked", request: structuredClone(request) });
      } catch (error) {
        settle(requestId, refuse(`${sendings[kind]}发送或记账失败：${messageOf(error)}`));
      }
      return promise;
    },

    refuseAll(message) {
      const calls = [...waiting.values()];
      waiting.clear();
      for (const call of calls) call.end(refuse(message));
    },
  };
}
