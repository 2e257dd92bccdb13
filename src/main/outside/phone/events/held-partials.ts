/** A growing message comes many times a second, each time whole. Phones get it at a calmer pace, and all else at once. */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentStreamPayload } from "@riziro/shared/messages";

const LEAST_MS = 150;
const MOST_MS = 1000;
/** The longer it has grown, the more each time costs, and the less anybody sees of the difference. */
const CHARACTERS_PER_MS = 20;

const paceOf = (message: SDKMessage) =>
  Math.min(MOST_MS, Math.max(LEAST_MS, JSON.stringify(message).length / CHARACTERS_PER_MS));

export function createHeldPartials(pass: (sessionId: string, payload: AgentStreamPayload) => void) {
  const held = new Map<string, { payloads: Map<string, AgentStreamPayload>; timer: NodeJS.Timeout }>();

  function release(sessionId: string): void {
    const waiting = held.get(sessionId);
    if (!waiting) return;
    held.delete(sessionId);
    clearTimeout(waiting.timer);
    for (const payload of waiting.payloads.values()) pass(sessionId, payload);
  }

  return {
    take(sessionId: string, payload: AgentStreamPayload): void {
      const message = payload.kind === "sdk_message" ? payload.message : undefined;
      const uuid = message?.uuid;
      if (message?._partial && uuid) {
        const waiting = held.get(sessionId) ?? {
          payloads: new Map<string, AgentStreamPayload>(),
          timer: setTimeout(release, paceOf(message), sessionId).unref(),
        };
        waiting.payloads.set(uuid, payload);
        held.set(sessionId, waiting);
        return;
      }
      // The finished message says all that its parts did.
      if (uuid) held.get(sessionId)?.payloads.delete(uuid);
      release(sessionId);
      pass(sessionId, payload);
    },
    clear(): void {
      for (const { timer } of held.values()) clearTimeout(timer);
      held.clear();
    },
  };
}
