import type { AgentStreamPayload } from "@riziro/shared/messages";

/** Pictures and long outputs would hold up a phone's line. It reads what it needs of them with a command. */
const MOST_TEXT = 64 * 1024;

export function eventFrame(eventId: number, sessionId: string, payload: AgentStreamPayload): string {
  const frame = { kind: "agent_event", eventId, sessionId, payload };
  const whole = JSON.stringify(frame);
  return whole.length <= MOST_TEXT ? whole : JSON.stringify(frame, cutLongText);
}

export const cutLongText = (_: string, value: unknown): unknown =>
  typeof value === "string" && value.length > MOST_TEXT ? `${value.slice(0, MOST_TEXT)}…` : value;
