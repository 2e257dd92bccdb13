import type { AgentStreamPayload, RiziroEvent } from "@riziro/shared/messages";

/**
 * What an event is to the run of its session: part of it, its end, its very last word, or something beside it. After the
 * end, news like a title must not make the run look alive again.
 */
export type EventRole = "part" | "completion" | "terminal" | "beside";

const roles: Readonly<Record<RiziroEvent["type"], EventRole>> = {
  external_run_started: "part",
  run_resumed: "part",
  retry: "part",
  context_window: "part",
  command_output: "part",
  permission_request: "part",
  permission_resolved: "part",
  ask_user_request: "part",
  ask_user_resolved: "part",
  exit_plan_mode_request: "part",
  exit_plan_mode_resolved: "part",
  enter_plan_mode: "part",
  run_completed: "completion",
  run_idle: "terminal",
  title_updated: "beside",
  history_rewritten: "beside",
  task_graph_changed: "beside",
  image_generation_updated: "beside",
  visualization_updated: "beside",
  turn_suggestion: "beside",
  session_persistence: "beside",
  plan_mode_changed: "beside",
  permission_mode_changed: "beside",
  goal_proposal: "beside",
  goal_proposal_resolved: "beside",
  preview_requested: "beside",
  preview_inspection_requested: "beside",
};

export function roleOf(payload: AgentStreamPayload): EventRole {
  if (payload.kind === "sdk_message") return "part";
  if (payload.kind !== "riziro_event") return "beside";
  const { event } = payload;
  return event.type === "run_completed" && event.backgroundTasksPending ? "part" : roles[event.type];
}
