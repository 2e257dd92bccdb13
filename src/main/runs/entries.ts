/** Every turn comes in here, and is given its route. */
import { randomUUID } from "node:crypto";
import type { DesktopWindow } from "@riziro/desktop";
import type { AgentSendRequest } from "@riziro/shared/messages";
import { createAgentRunExecutor } from "./executor";
import { createAgentOrchestrator } from "./orchestrator";
import type { RunsPorts } from "./ports";
import { applyHeadlessRequestProvenance, sanitizeWindowAgentRequest, type RunRequest } from "./request/run-request";
import type { Asker, Turns } from "./turn";

export type HeadlessRunCallbacks = Pick<Asker, "source" | "onError" | "onComplete">;

export interface DeliveryOptions extends HeadlessRunCallbacks {
  /** A running turn breaks off its step to read it. */
  interrupt?: boolean;
  /** Withdraws a message that is still waiting for its session. */
  signal?: AbortSignal;
}

export interface RunEntries {
  /**
   * Gives a session a message, once, however it stands: an idle one begins a turn, a running one reads it next, one that
   * waits for background work wakes up, and one that is ending is waited for. Resolves when the message is stored; when
   * it rejects, it is not. The callbacks hear of the turn that took it.
   */
  deliver(request: RunRequest, options?: DeliveryOptions): Promise<void>;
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

  function untilAccepted(request: RunRequest, asker: Asker): Promise<void> {
    return new Promise((resolve, reject) => {
      function onError(message: string): void {
        reject(new Error(message));
        asker.onError?.(message);
      }
      enter(request, { ...asker, onAccepted: resolve, onError }).then(
        () => reject(new Error("消息没有发送，请重试")),
        reject,
      );
    });
  }

  return {
    async deliver(given, { interrupt, signal, ...asker } = {}) {
      const request = { ...applyHeadlessRequestProvenance(given, asker.source), uuid: given.uuid ?? randomUUID() };
      for (;;) {
        signal?.throwIfAborted();
        const owner = turns.ownerOf(request.sessionId);
        if (!owner) return untilAccepted(request, asker);
        const isTaken = await owner.queue({ ...request, interrupt }).then(
          () => true,
          () => false,
        );
        if (isTaken) return owner.addAsker(asker);
        await owner.released;
      }
    },
    runAgent: (request, window) => untilAccepted(sanitizeWindowAgentRequest(request), { window }),
    runAgentHeadless: (request, callbacks) =>
      enter(applyHeadlessRequestProvenance(request, callbacks.source), callbacks),
  };
}
