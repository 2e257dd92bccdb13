/** Every turn comes in here. */
import { randomUUID } from "node:crypto";
import type { AgentSendRequest } from "@riziro/shared/messages";
import type { RunsPorts } from "./ports";
import { applyHeadlessRequestProvenance, requestOfPerson, type RunRequest } from "./request/run-request";
import { buildTaskContext } from "./request/task-context";
import { TurnRefusal } from "./request/validate-request";
import type { Asker, Turns } from "./turn";

type HeadlessRunCallbacks = Pick<Asker, "source" | "limitMs" | "onError" | "onComplete">;

interface DeliveryOptions extends HeadlessRunCallbacks {
  /** A running turn breaks off its step to read it. */
  interrupt?: boolean;
  /** Withdraws a message that is still waiting for its session. */
  signal?: AbortSignal;
}

export interface RunEntries {
  /**
   * Gives a session a message, once, however it stands: a running turn reads it next, one that is ending is waited for,
   * and so is a rewind or a fork; otherwise a turn begins. Resolves when the message is stored; when it rejects, it is
   * not. The callbacks hear of the turn that took it, or of the one that took over from that.
   */
  deliver(request: RunRequest, options?: DeliveryOptions): Promise<void>;
  /** Resolves as soon as the person's message is stored. When it rejects, the message is not. */
  send(request: AgentSendRequest, asker?: Asker): Promise<void>;
  /** Resolves when the turn has ended. */
  runAgentHeadless(request: RunRequest, callbacks: HeadlessRunCallbacks): Promise<void>;
}

/** The caller has a way out of these: it can wait, or take another session. */
const THROWN_REFUSALS = ["AGENT_SESSION_BUSY", "AGENT_SESSION_RUNTIME_MISMATCH"];

export function createRunEntries(
  turns: Turns,
  ports: Pick<RunsPorts, "locks" | "isOnCore" | "coreOf"> & { closeInterruptedRuns(): void },
): RunEntries {
  /** A caller without a window hears of every other failure through its callbacks. */
  async function enter(request: RunRequest, asker: Asker): Promise<void> {
    if (ports.isOnCore(request.sessionId)) {
      return ports.coreOf(request.sessionId).runTurn(request, buildTaskContext(request), asker);
    }
    ports.closeInterruptedRuns();
    try {
      await turns.run(request, asker);
    } catch (error) {
      const isThrown = error instanceof TurnRefusal && THROWN_REFUSALS.includes(error.code);
      // An end that is told while a turn runs would be taken for the end of that turn.
      if (asker.window || asker.tellsRefusals || isThrown || turns.ownerOf(request.sessionId)) throw error;
      turns.reportRefusal(request, asker, error);
    }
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
        const otherWork = ports.locks.otherWorkIn(request.sessionId);
        if (otherWork) {
          await otherWork.released;
          continue;
        }
        const owner = turns.ownerOf(request.sessionId);
        if (!owner || owner.makesWayFor(request)) return untilAccepted(request, { ...asker, staysForWork: true });
        const isTaken = await owner.join({ ...request, interrupt }).then(
          () => true,
          () => false,
        );
        if (isTaken) return owner.addAsker(asker);
        await owner.released;
      }
    },
    send: async (request, asker = {}) =>
      untilAccepted(
        asker.source ? applyHeadlessRequestProvenance(request, asker.source) : requestOfPerson(request),
        asker,
      ),
    runAgentHeadless: (request, callbacks) =>
      enter(applyHeadlessRequestProvenance(request, callbacks.source), callbacks),
  };
}
