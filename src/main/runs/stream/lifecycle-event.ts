import type { AgentStreamPayload } from "@riziro/shared/messages";

/** The last two are a Core's words for the same. */
const LIFECYCLE_EVENTS = ["external_run_started", "run_completed", "run_idle", "runtime_started", "runtime_idle"];

/** Whether a payload marks the start or the end of a run, after which windows ask again whether the session is busy. */
export function isRunLifecycleEvent(payload: AgentStreamPayload): boolean {
  if (payload.kind === "riziro_event") return LIFECYCLE_EVENTS.includes(payload.event.type);
  return payload.kind === "run_complete" || payload.kind === "run_error";
}
