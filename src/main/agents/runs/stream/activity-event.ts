import type { AgentStreamPayload } from "@riziro/shared/messages";

const ACTIVITY_EVENTS = new Set<string>([
  "external_run_started",
  "run_completed",
  "run_idle",
  // A Core's words for the same.
  "runtime_started",
  "runtime_idle",
  "permission_request",
  "permission_resolved",
  "ask_user_request",
  "ask_user_resolved",
  "exit_plan_mode_request",
  "exit_plan_mode_resolved",
]);

/** Whether a run begins or ends, or waits for the person. Then all windows ask how the session stands. */
export function changesActivity(payload: AgentStreamPayload): boolean {
  if (payload.kind === "riziro_event") return ACTIVITY_EVENTS.has(payload.event.type);
  return payload.kind === "run_complete" || payload.kind === "run_error";
}
