/** A turn as its card shows it, and how each thing that the turn tells changes that. */
import type { AgentStreamPayload, RunCompletion } from "@riziro/shared/messages";
import type { SDKContentBlock, SDKMessage } from "@riziro/shared/agent-messages";
import { failureOf } from "../../chat/text-reply";

export interface ToolCall {
  id: string;
  name: string;
  input: unknown;
}

/** One message of the agent. While it is written, each version takes the place of the one before. */
interface Step {
  id: string;
  thinking: string;
  blocks: readonly (string | ToolCall)[];
}

/**
 * The functions here change no state in place. They return a new one that shares the untouched
 * parts, so an older state stays as it was drawn.
 */
export interface RunState {
  steps: readonly Step[];
  /** By call: whether it has failed. */
  results: ReadonlyMap<string, boolean>;
  status: "running" | "done" | "error" | "interrupted";
  errorMsg?: string | undefined;
  startedAt: number;
  meta: {
    model?: string | undefined;
    durationMs?: number | undefined;
    inputTokens?: number | undefined;
    outputTokens?: number | undefined;
  };
}

export const newRunState = (): RunState => ({
  steps: [],
  results: new Map(),
  status: "running",
  startedAt: Date.now(),
  meta: {},
});

/** The very same state when nothing is new. */
export function reduceRunState(state: RunState, payload: AgentStreamPayload): RunState {
  // Other kinds, run_error among them, change nothing here; the end of a turn is set by
  // endedRunState.
  if (payload.kind !== "sdk_message") return state;
  const { message } = payload;
  // Sub-agents report to the agent.
  if (message.parent_tool_use_id) return state;
  // Results of tools come back in messages of the user, whose other content is ignored.
  if (message.type === "user") return withResults(state, message.message.content);
  if (message.type === "result") {
    // Without usage both counts become undefined, and finalLine leaves the tokens out.
    const { input_tokens: inputTokens, output_tokens: outputTokens } = message.usage ?? {};
    return { ...state, meta: { ...state.meta, inputTokens, outputTokens } };
  }
  return message.type === "assistant" ? withStep(state, message) : state;
}

function withStep(state: RunState, said: SDKMessage & { type: "assistant" }): RunState {
  // How the turn has ended says it too, and for good.
  if (said.error || said._errorCode) return state;
  // Without a uuid the message is always a new step: steps are never removed, so with three of
  // them "step-3" cannot be taken yet.
  const id = said.uuid ?? `step-${state.steps.length}`;
  const { content, model } = said.message;
  const step: Step = {
    id,
    thinking: content.map((block) => (block.type === "thinking" ? block.thinking : "")).join(""),
    blocks: blocksOf(content),
  };
  const place = state.steps.findIndex((one) => one.id === id);
  // A known step keeps its place in the order. `with` copies the array, so the previous state
  // keeps its own.
  const steps = place < 0 ? [...state.steps, step] : state.steps.with(place, step);
  // The first model that is named stays for the whole turn.
  return { ...state, steps, meta: { ...state.meta, model: state.meta.model ?? model } };
}

function blocksOf(content: readonly SDKContentBlock[]): Step["blocks"] {
  const blocks: (string | ToolCall)[] = [];
  for (const block of content) {
    // Texts in a row are joined without a separator, also across a thinking block, which adds
    // nothing. Text "a", text "b", a call, text "c" gives "ab", the call, "c".
    const last = blocks.at(-1);
    if (block.type === "tool_use") blocks.push({ id: block.id, name: block.name, input: block.input });
    else if (block.type === "text" && typeof last === "string") blocks[blocks.length - 1] = last + block.text;
    else if (block.type === "text") blocks.push(block.text);
  }
  return blocks;
}

function withResults(state: RunState, content: string | SDKContentBlock[]): RunState {
  // Content that is a plain string holds no results. A result without is_error counts as a
  // success.
  const results = (Array.isArray(content) ? content : []).flatMap((block) =>
    block.type === "tool_result" ? [[block.tool_use_id, block.is_error === true] as const] : [],
  );
  // The new entries come last, so a second result for the same call replaces the first.
  return results.length > 0 ? { ...state, results: new Map([...state.results, ...results]) } : state;
}

export function endedRunState(state: RunState, completion: RunCompletion): RunState {
  // Measured up to the moment of this call, so it belongs right at the end of the turn.
  const meta = { ...state.meta, durationMs: Date.now() - state.startedAt };
  // Failure goes first: a completion that has failed and was also stopped by the user is shown as
  // an error.
  if (completion.outcomeStatus === "failed") return { ...failed(state, failureOf(completion)), meta };
  const isStopped = completion.stoppedByUser || completion.outcomeStatus === "stopped";
  return { ...state, status: isStopped ? "interrupted" : "done", meta };
}
export const interrupted = (state: RunState): RunState => ({ ...state, status: "interrupted" });
export const failed = (state: RunState, errorMsg: string): RunState => ({ ...state, status: "error", errorMsg });

/**
 * Takes the words from the state itself, so nothing that the card had to shorten is missing. Blank
 * texts are dropped.
 */
export const replyText = ({ steps }: RunState): string =>
  steps
    .flatMap(({ blocks }) => blocks.filter((block) => typeof block === "string"))
    .map((text) => text.trim())
    .filter(Boolean)
    .join("\n\n");

/**
 * Calls keep the order of the steps, which is how findLast in the card's code gets the newest one.
 */
export const callsOf = ({ steps }: RunState): ToolCall[] =>
  steps.flatMap(({ blocks }) => blocks.filter((block) => typeof block !== "string"));
