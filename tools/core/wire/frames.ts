/** What goes over the WebSocket: commands to a Core, and what it tells by itself. */
import * as z from "zod";
import { pendingRequests, resumed } from "./answers";

/**
 * Sets no minimum, so an empty string passes wherever this is used; `commandId` below is stricter.
 */
const text = z.string();
const record = z.record(text, z.unknown());
/**
 * An empty id is refused in both directions, because commands and `command_result` share this
 * schema.
 */
const commandId = z.string().min(1);

/**
 * Loose on purpose of what it lets through: keys beside these five survive parsing unchecked,
 * while the strict `desktop_host_response` frame around it refuses extra keys of its own.
 */
const response = z.looseObject({ coreId: text, sessionId: text, runId: text, requestId: text, ok: z.boolean() });
/** Frames of other types are answered as "unsupported command". */
export const frameToCore = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("resume_agent_events"), cursor: text.optional(), commandId }),
  z.strictObject({ type: z.literal("register_desktop_host"), sessionIds: z.array(text), commandId }),
  z.strictObject({ type: z.literal("bind_desktop_host"), sessionId: text, commandId }),
  z.strictObject({ type: z.literal("pending_requests"), commandId }),
  z.strictObject({ type: z.literal("ping") }),
  z.strictObject({ type: z.literal("desktop_host_response"), response }),
]);
/**
 * Inferred from the schema, so a field changed there changes here too; keys beyond the five named
 * ones are typed as unknown.
 */
export type HostResponse = z.infer<typeof response>;

/** The answers of commands that have one. */
export const commandAnswers: Readonly<Record<string, z.ZodType>> = {
  resume_agent_events: resumed,
  pending_requests: pendingRequests,
};

/**
 * Spread into every event frame of `frameFromCore`: such a frame without `eventId` fails to parse,
 * while the two flags may be absent.
 */
const told = { eventId: text, replay: z.boolean().optional(), recovered: z.boolean().optional() };

/** What an agent's turn tells. */
const runPayload = z.union([
  z.object({
    kind: z.literal("sdk_message"),
    message: record,
    contextUsage: z.unknown().optional(),
    runId: text.optional(),
    startedAt: z.number().optional(),
  }),
  z.object({ kind: z.literal("riziro_event"), event: z.looseObject({ type: text }) }),
  z.object({ kind: z.literal("run_error"), error: text }),
  z.object({ kind: z.literal("session_projection"), operation: z.literal("upsert"), session: record }),
  z.object({ kind: z.literal("session_projection"), operation: z.literal("delete") }),
  z.looseObject({ kind: z.enum(["session_deletion", "catalog_invalidation"]) }),
]);

/**
 * Splitting on any whitespace lets the names wrap over lines, but a space at either end of the
 * text would add an empty name to the set. `tellable` drops a `riziro_event` whose type is not
 * listed, so a new event must be entered here before it goes out.
 */
const knownRunEvents = new Set(
  `runtime_started runtime_claimed runtime_idle run_completed run_resumed title_updated session_persistence
  context_window retry permission_request permission_resolved ask_user_request ask_user_resolved exit_plan_mode_request
  exit_plan_mode_resolved enter_plan_mode plan_mode_changed permission_mode_changed visualization_updated
  image_generation_updated turn_suggestion goal_proposal delegation_blocked delegation_session_updated goal_state
  runtime_processes_changed`.split(/\s+/),
);

/** A reply in a chat: which conversation it is about stands beside what is told of it. */
const run = { runId: text };
/**
 * Looked up by the `channel` of a `chat_event`. These objects strip keys they do not name: `{
 * runId: "r1", delta: "Hi", extra: 1 }` leaves as `{ runId: "r1", delta: "Hi" }`. A new field of a
 * reply therefore has to be added here, or it is lost without an error.
 */
const chatPayloads: Readonly<Record<string, z.ZodType>> = {
  "chat:stream:chunk": z.object({ ...run, delta: text }),
  "chat:stream:reasoning": z.object({ ...run, delta: text }),
  "chat:stream:complete": z.object(run),
  "chat:stream:error": z.object({ ...run, error: text, code: text.optional() }),
  "chat:stream:tool-activity": z.object({ ...run, activity: record }),
  "chat:stream:user": z.object({ message: record }),
};

/**
 * The list is typed as `string[]`, so `operation` in `HostRequest` is a plain string to the
 * compiler, and an unlisted name is caught only when the frame is parsed.
 */
const hostOperations = ["clipboard.write", "browser.invoke", "browser.preview", "preview.open", "preview.inspect"];
/**
 * The strict frames fail as a whole when they carry an unknown key, whereas the event frames
 * merely lose it. A `workspace_event` with a payload thus still goes out, but without the payload.
 */
const frameFromCore = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("pong") }),
  z.strictObject({
    kind: z.literal("command_result"),
    commandId,
    ok: z.boolean(),
    data: z.unknown().optional(),
    error: text.optional(),
    code: text.optional(),
  }),
  z.strictObject({
    kind: z.literal("host_request"),
    request: z.strictObject({
      coreId: text,
      sessionId: text,
      runId: text,
      requestId: text,
      operation: z.enum(hostOperations),
      payload: record,
    }),
  }),
  z.object({ kind: z.literal("agent_event"), sessionId: text, payload: runPayload, ...told }),
  z.object({ kind: z.literal("chat_event"), conversationId: text, channel: text, payload: record, ...told }),
  z.object({ kind: z.literal("workspace_event"), ...told }),
  z.object({ kind: z.literal("account_event"), ...told }),
  z.object({ kind: z.literal("automation_event"), payload: record.optional(), ...told }),
  z.object({ kind: z.literal("planning_event"), payload: z.looseObject({ type: text }), ...told }),
]);
export type FrameFromCore = z.infer<typeof frameFromCore>;
/**
 * Picks the inner `request` out of the union by its `kind`, so it follows the schema without a
 * second declaration.
 */
export type HostRequest = Extract<FrameFromCore, { kind: "host_request" }>["request"];

/** As it may be told, or undefined for what no Core speaks of. */
export function tellable(frame: unknown): FrameFromCore | undefined {
  // `safeParse` reports a misfit instead of throwing, and `data` is the parsed result with unnamed
  // event keys already gone. Return `data`, not `frame`, or those keys would go out after all.
  const { success, data } = frameFromCore.safeParse(frame);
  if (!success) return undefined;
  // The schema asks only that the event's type be text, so the name is checked here:
  // `run_completed` passes and an unlisted name gives undefined.
  if (data.kind === "agent_event" && data.payload.kind === "riziro_event") {
    return knownRunEvents.has(data.payload.event.type) ? data : undefined;
  }
  // Other kinds are fully checked by now; a chat event has so far only been found to carry some
  // record as its payload.
  if (data.kind !== "chat_event") return data;
  const payload = chatPayloads[data.channel]?.safeParse(data.payload);
  // The narrowed payload replaces the loose one, so what goes out holds the keys its channel
  // names. A channel without a schema and a payload that fails its schema both end as undefined.
  return payload?.success ? { ...data, payload: payload.data as Record<string, unknown> } : undefined;
}
