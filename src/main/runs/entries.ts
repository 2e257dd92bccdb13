/** Every turn comes in here, and is given its route. */
import type { DesktopWindow } from "@riziro/desktop";
import type { AgentSendRequest } from "@riziro/shared/messages";
import { createAgentRunExecutor } from "./executor";
import { createAgentOrchestrator } from "./orchestrator";
import type { RunsPorts } from "./ports";
import { applyHeadlessRequestProvenance, sanitizeWindowAgentRequest, type RunRequest } from "./request/run-request";
import type { Asker, Turns } from "./turn";

export type HeadlessRunCallbacks = Pick<Asker, "source" | "onError" | "onComplete">;

export interface RunEntries {
  /** Resolves as soon as the user's message is stored. When it rejects, the message is not. */
  runAgent(request: AgentSendRequest, window: DesktopWindow): Promise<void>;
  /** Resolves when the turn has ended. */
  runAgentHeadless(request: RunRequest, callbacks: HeadlessRunCallbacks): Promise<void>;
}

/**
 * Automations take the executor unless `RIZIRO_RUNTIME_AUTOMATION` is "0". All others take the orchestrator unless
 * `RIZIRO_AGENT_ROUTE` is "runtime".
 */
export function routeOf({ initiator }: RunRequest, env = process.env): "runtime" | "orchestrator" {
  const takesExecutor =
    initiator === "automation" ? env["RIZIRO_RUNTIME_AUTOMATION"] !== "0" : env["RIZIRO_AGENT_ROUTE"] === "runtime";
  return takesExecutor ? "runtime" : "orchestrator";
}

export function createRunEntries(
  turns: Turns,
  ports: Pick<RunsPorts, "executionPlaceOf"> & { closeInterruptedRuns(): void },
): RunEntries {
  const routes = {
    runtime: createAgentRunExecutor(turns).run,
    orchestrator: createAgentOrchestrator(turns).sendMessage,
  };

  async function enter(request: RunRequest, asker: Asker): Promise<void> {
    if (ports.executionPlaceOf(request.sessionId) !== "local") throw new Error("本地Core未连接");
    ports.closeInterruptedRuns();
    await routes[routeOf(request)](request, asker);
  }

  return {
    runAgent: (request, window) =>
      new Promise((resolve, reject) => {
        const onError = (message: string) => reject(new Error(message));
        enter(sanitizeWindowAgentRequest(request), { window, onAccepted: resolve, onError }).then(
          () => onError("消息没有发送，请重试"),
          reject,
        );
      }),
    runAgentHeadless: (request, callbacks) =>
      enter(applyHeadlessRequestProvenance(request, callbacks.source), callbacks),
  };
}
