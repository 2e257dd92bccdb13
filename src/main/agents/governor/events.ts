/** The lines of a session's harness log: its goals, their turns, what the tools did, and what follows from that. */
import * as z from "zod";

const taskId = z.string().optional();
/**
 * Zero and fractions pass, but one negative number makes the whole event invalid.
 */
const count = z.number().nonnegative();

/**
 * Both modes are plain strings, so a mode that is unknown here does not cost a goal its line.
 * findContinuation offers nothing unless governorMode is exactly "shadow".
 */
const policy = z.object({ permissionMode: z.string(), governorMode: z.string() });
const turnState = z.enum(["starting", "running", "retrying", "compacting", "interrupted", "settled", "failed"]);
/**
 * All counts are required here; turn_state_changed takes the partial form, so an event may carry
 * just some of them.
 */
const turnUsage = z.object({
  modelCalls: count,
  inputTokens: count,
  outputTokens: count,
  retries: count,
  compactions: count,
  durationMs: count,
});
/**
 * Loose, so that the ToolFact type also admits keys that are not listed. Goal and turn ids stand
 * in the fact as well as on its event, and a fork has to rename both alike.
 */
const toolFact = z.looseObject({
  id: z.string(),
  goalId: z.string(),
  turnId: z.string(),
  taskId,
  timestamp: z.number(),
  toolName: z.string(),
  kind: z.enum([
    "file_read",
    "observation",
    "file_mutation",
    "command",
    "verification_command",
    "task_graph",
    "external_or_unknown",
  ] as const),
  outcome: z.enum(["success", "failure", "unknown"]),
  subject: z.looseObject({ path: z.string().optional(), commandHash: z.string().optional() }),
  summary: z.string(),
  fingerprint: z.string(),
});
/**
 * The evidence is named by fact ids, so whoever renames facts must rename these through the same
 * map.
 */
const verification = z.object({
  state: z.enum(["not_required", "pending", "failed", "verified", "waived"]),
  reason: z.string(),
  evidenceFactIds: z.array(z.string()),
});
/**
 * manual_candidate_continued names a proposal by this fingerprint, and findContinuation looks it
 * up to see whether the proposal is used up.
 */
const candidate = z.object({
  action: z.enum(["required_verification", "ready_task"]),
  reason: z.string(),
  blockedReason: z.enum(["permission_mode", "shadow_mode"]),
  estimatedPromptChars: z.number(),
  fingerprint: z.string(),
});

/**
 * The fields of `more` stand beside the payload, not in it. Type stays a literal, so that a check
 * of `type` narrows the payload too.
 */
const line = <Type extends string, Payload extends z.ZodType, More extends z.ZodRawShape>(
  type: Type,
  payload: Payload,
  more: More,
) => z.object({ type: z.literal(type), payload, ...more });
const ofTurn = { turnId: z.string() };

/**
 * A type that is not listed here comes out of parseHarnessLine as invalid_event, so a new kind of
 * event needs its entry before it is written.
 */
const happening = z.discriminatedUnion("type", [
  line("goal_created", z.object({ rootTaskId: taskId, activeTaskId: taskId, policy }), {}),
  line("task_focus_changed", z.object({ activeTaskId: taskId }), {}),
  line("turn_started", z.object({ activeTaskId: taskId }), ofTurn),
  line(
    "turn_state_changed",
    z.object({ state: turnState, endReason: z.string().optional(), usage: turnUsage.partial().optional() }),
    ofTurn,
  ),
  line("tool_fact_recorded", z.object({ fact: toolFact }), { turnId: z.string().optional() }),
  line("verification_state_changed", verification, { taskId: z.string() }),
  line("goal_paused", z.object({ reason: z.string() }), {}),
  line("goal_settled", z.unknown(), {}),
  line("governor_candidate_recorded", candidate, { taskId }),
  line("manual_candidate_continued", z.object({ candidateFingerprint: z.string() }), { taskId }),
]);
const heading = z.object({
  version: z.literal(1),
  eventId: z.string(),
  timestamp: z.number(),
  sessionId: z.string(),
  goalId: z.string(),
});

/** An event as its writer knows it; the log adds the heading. */
export type Happening = z.infer<typeof happening>;
export type HarnessEvent = z.infer<typeof heading> & Happening;
export type HarnessPolicy = z.infer<typeof policy>;
export type TurnState = z.infer<typeof turnState>;
export type HarnessTurnUsage = z.infer<typeof turnUsage>;
export type ToolFact = z.infer<typeof toolFact>;
export type Verification = z.infer<typeof verification>;
export type Candidate = z.infer<typeof candidate> & { taskId?: string | undefined };

/**
 * The parser sees one text without its place, so `line` is optional and the reader of the log adds
 * it, counted from 1.
 */
export interface HarnessDiagnostic {
  line?: number;
  code: "invalid_json" | "unsupported_version" | "invalid_event" | "duplicate_event";
  message: string;
}

/** Undefined for a line that an earlier version wrote and nobody needs. */
export function parseHarnessLine(text: string): HarnessEvent | HarnessDiagnostic | undefined {
  // A line may hold a bare `null`, which is valid JSON; the `?.` below turns it into
  // unsupported_version instead of a throw.
  let value: { version?: unknown; type?: unknown } | null;
  try {
    value = JSON.parse(text) as typeof value;
  } catch {
    return { code: "invalid_json", message: "忽略损坏的 Du Vuzuzod JSONL 行" };
  }
  // This comes before the schemas, so that a line of another version is not reported as
  // invalid_event.
  if (value?.version !== 1) return { code: "unsupported_version", message: "忽略未知 Du Vuzuzod 事件版本" };
  if (value.type === "autonomy_budget_consumed") return undefined;
  // As it was written, so that a copy loses no field that is unknown here.
  if (heading.safeParse(value).success && happening.safeParse(value).success) return value as HarnessEvent;
  return { code: "invalid_event", message: "忽略格式无效的 Du Vuzuzod 事件" };
}
