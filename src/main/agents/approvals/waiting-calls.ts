/** The calls of one run that wait for the person. Each ends once: by an answer, a new verdict, an abort or the run's end. */
import type { PermissionDecision } from "@riziro/agent-core/contract";
import { messageOf } from "@riziro/shared";
import type { ApprovalEvent } from "@riziro/shared/messages";
import type { RunToGuard } from "./interface";

export type RequestEvent = Extract<ApprovalEvent, { request: unknown }>;

export interface WaitingCalls {
  wait(asked: RequestEvent, signal: AbortSignal): Promise<PermissionDecision>;
  /** Oldest first. */
  list(): RequestEvent[];
  /** Gives what the call was told, which is a refusal when the ledger could not follow. */
  settle(requestId: string, decision: PermissionDecision): PermissionDecision | undefined;
  /** The ledger hears nothing of it: the run is about to end. */
  refuseAll(message: string): void;
}

export const ABORTED = "操作已中止";
export const refuse = (message: string): PermissionDecision => ({ behavior: "deny", message });

const subjects = { permission_request: "权限", ask_user_request: "问答", exit_plan_mode_request: "计划审批" };
const sendings = { permission_request: "权限请求", ask_user_request: "问答请求", exit_plan_mode_request: "计划审批" };
export function createWaitingCalls(ledger: RunToGuard["ledger"], emit: (event: ApprovalEvent) => void): WaitingCalls {
  const waiting = new Map<string, { asked: RequestEvent; end(decision: PermissionDecision): void }>();

  function settle(requestId: string, given: PermissionDecision): PermissionDecision | undefined {
    const call = waiting.get(requestId);
    if (!call) return undefined;
    waiting.delete(requestId);
    let decision = given;
    try {
      ledger.resume(requestId);
      const newest = [...waiting.keys()].at(-1);
      if (newest) ledger.wait(newest);
    } catch (error) {
      if (given.behavior === "allow")
        decision = refuse(`${subjects[call.asked.type]}恢复记账失败：${messageOf(error)}`);
    }
    call.end(decision);
    return decision;
  }

  return {
    settle,
    list: () => [...waiting.values()].map(({ asked }) => asked),

    wait(asked, signal) {
      if (signal.aborted) return Promise.resolve(refuse(ABORTED));
      const { requestId } = asked.request;
      const { promise, resolve } = Promise.withResolvers<PermissionDecision>();
      const abort = () => settle(requestId, refuse(ABORTED));
      signal.addEventListener("abort", abort);
      waiting.set(requestId, {
        asked,
        end(decision) {
          signal.removeEventListener("abort", abort);
          resolve(decision);
          try {
            emit(resolutionOf(asked, decision));
          } catch (error) {
            console.warn("[Agent 权限] 请求的结束未能通知页面:", messageOf(error));
          }
        },
      });
      try {
        ledger.wait(requestId);
        emit(structuredClone(asked));
      } catch (error) {
        settle(requestId, refuse(`${sendings[asked.type]}发送或记账失败：${messageOf(error)}`));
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

function resolutionOf({ type, request: { requestId } }: RequestEvent, { behavior }: PermissionDecision): ApprovalEvent {
  if (type === "permission_request") return { type: "permission_resolved", requestId, behavior };
  return { type: type === "ask_user_request" ? "ask_user_resolved" : "exit_plan_mode_resolved", requestId };
}
