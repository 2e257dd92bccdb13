/*
 * Builds the JSON text of one numbered event, which the ring keeps and sends as it is to each
 * reader.
 */
import { shortened } from "@riziro/shared";
import type { AgentStreamPayload } from "@riziro/shared/messages";
import { lightMessage } from "../messages/light-message";

/** Longer ones would hold up a phone's line. It can ask for the whole message. */
const MOST_TEXT = 64 * 1024;

export function eventFrame(eventId: number, sessionId: string, payload: AgentStreamPayload): string {
  const light = payload.kind === "sdk_message" ? { ...payload, message: lightMessage(payload.message) } : payload;
  const frame = { kind: "agent_event", eventId, sessionId, payload: light };
  const whole = JSON.stringify(frame);
  // The length of the whole decides, but the cut is made inside string values, so the result is
  // still valid JSON.
  return whole.length <= MOST_TEXT ? whole : JSON.stringify(frame, cutLongText);
}

export const cutLongText = (_: string, value: unknown): unknown =>
  typeof value === "string" ? shortened(value, MOST_TEXT) : value;
