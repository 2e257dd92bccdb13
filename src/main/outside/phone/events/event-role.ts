import type { AgentStreamPayload, RiziroEvent } from "@riziro/shared/messages";
import type { EventRole } from "./ring";

/** What only happens while a run is under way. After its end, news like a title must not make it look alive again. */
const ofRun = new Set<RiziroEvent["type"]>([
  ...(["external_run_started", "run_resumed", "retry", "context_window", "command_output"] as const),
  ...(["permission_request", "permission_resolved", "ask_user_request", "ask_user_resolved"] as const),
  ...(["exit_plan_mode_request", "exit_plan_mode_resolved", "enter_plan_mode"] as const),
]);

export function roleOf(payload: AgentStreamPayload): EventRole {
  if (payload.kind === "sdk_message") return "part";
  if (payload.kind !== "riziro_event") return "beside";
  const { event } = payload;
  if (event.type === "run_completed") return event.backgroundTasksPending ? "part" : "completion";
  if (event.type === "run_idle") return "terminal";
  return ofRun.has(event.type) ? "part" : "beside";
}
