/*
 * Runs one turn of a conversation as a loop of requests to the model. The text, reasoning and tool
 * activity of each step are gathered in the caller's `reply`, which is changed in place, so what
 * has arrived is still there when the turn throws. When a step asks for tools, they run one after
 * another and their results join `steps`, from which the next request is formed. A step without
 * tool calls ends the loop and gives its end reason.
 */
import {
  clientFor,
  type OpenedModel,
  type ModelToolDefinition,
  type ModelToolResult,
  type ModelMessage,
  type ModelRequest,
  type ModelToolCall,
  type EndReason,
  type ReplyEvent,
  PICTURES_LEFT_OUT,
  streamReply,
} from "@riziro/model-client";
import type { ChatAttachment, ChatToolActivity, ConversationMessage } from "@riziro/shared/conversations";
import type { HttpClient } from "@riziro/desktop/network";
import { textsIn } from "@riziro/shared";
import { splitThoughts } from "@riziro/shared/thoughts";

interface TurnPorts {
  http: HttpClient;
  /**
   * A rejection ends the whole turn, as nothing here catches it. A failure that the model should
   * hear of has to come back as a result with `isError`.
   */
  runTool(call: ModelToolCall, signal: AbortSignal): Promise<ToolOutcome>;
  onEvent(event: ReplyEvent): void;
  onToolActivity(activity: ChatToolActivity): void;
  onRest(ms: number): void;
}

export interface ToolOutcome extends ModelToolResult {
  generatedAttachments?: ChatAttachment[];
}

interface TurnInput {
  model: OpenedModel;
  messages: readonly ModelMessage[];
  system?: string | undefined;
  thinkingEnabled: boolean;
  tools: readonly ModelToolDefinition[];
  signal: AbortSignal;
}

/** What has arrived of a reply, at any moment. */
export type GatheredReply = Pick<ConversationMessage, "content" | "picturesLeftOut"> &
  Required<Pick<ConversationMessage, "reasoning" | "toolActivities" | "attachments">>;

const MAXIMUM_STEPS = 30;

/**
 * Of some models only the end of their thoughts is marked, and that comes when all has been taken for the answer. `begun`
 * is where the text of the model's last step begins.
 */
function partThoughts(reply: GatheredReply, begun: number): void {
  const written = reply.content.slice(begun);
  const parts = splitThoughts(written);
  // Only a step whose first text that is not blank is a thought gets rewritten.
  if (parts.find(({ text }) => text.trim())?.type !== "thinking") return;
  const thoughts = parts.flatMap(({ type, text }) => (type === "thinking" && text.trim()) || []);
  const answer = textsIn(parts).join("").trimStart();
  const said = begun > 0 && answer ? `\n\n${answer}` : answer;
  reply.content = reply.content.slice(0, begun) + said;
  // Some services send them a second time.
  const others = thoughts.filter((thought) => !reply.reasoning.includes(thought));
  reply.reasoning = [reply.reasoning, ...others].filter(Boolean).join("\n\n");
  // Offsets past `begun` shrink with the text. With `begun` 100, 50 characters written and an
  // answer of 10, `said` has 12 with its paragraph break and `moved` is 38, so a tool started at
  // 150 now stands at 112, the new end.
  const moved = written.length - said.length;
  reply.toolActivities = reply.toolActivities.map((activity) =>
    activity.textOffset !== undefined && activity.textOffset > begun
      ? { ...activity, textOffset: Math.max(begun, activity.textOffset - moved) }
      : activity,
  );
}

/** One answer to a question: the model speaks, calls tools, and speaks again with their results. */
export async function runTurn(input: TurnInput, reply: GatheredReply, ports: TurnPorts): Promise<EndReason> {
  const { model, signal, ...request } = input;
  const steps: ModelRequest["steps"][number][] = [];

  /** What the model says after a tool has run, or thinks anew, begins a paragraph. */
  const beginsAnew = { text: false, reasoning: false };

  function record(activity: ChatToolActivity): void {
    reply.toolActivities.push(activity);
    ports.onToolActivity(activity);
  }

  function onEvent(event: ReplyEvent): void {
    if (event.type === "text" || event.type === "reasoning") {
      const field = event.type === "text" ? "content" : "reasoning";
      // No break is put before the first text of a field. The page gets the same delta that is
      // stored, break included.
      const delta = beginsAnew[event.type] && reply[field] ? `\n\n${event.delta}` : event.delta;
      beginsAnew[event.type] = false;
      reply[field] += delta;
      return ports.onEvent({ type: event.type, delta });
    }
    if (event.type === "reasoning-start") beginsAnew.reasoning = true;
    if (event.type === "tool-start") {
      record({ type: "start", toolName: event.name, toolCallId: event.id, textOffset: reply.content.length });
    }
    ports.onEvent(event);
  }

  const line = clientFor(model, ports.http);
  // Any step may set the mark, and no later step takes it back.
  const http: HttpClient = {
    ...line,
    async send(asked) {
      const answer = await line.send(asked);
      if (answer.headers[PICTURES_LEFT_OUT]) reply.picturesLeftOut = true;
      return answer;
    },
  };

  for (;;) {
    const begun = reply.content.length;
    const step = await streamReply({
      http,
      model,
      request: model.adapter.formRequest({ ...model, ...request, steps }),
      signal,
      onEvent,
      onRest: ports.onRest,
    });
    // Comes before the return, so that the last step is parted too.
    partThoughts(reply, begun);
    if (step.toolCalls.length === 0) return step.endReason;
    // Thirty rounds of tools may run. The reply to the thirty-first request may still end the
    // turn, but not call more tools.
    if (steps.length === MAXIMUM_STEPS) throw new Error(`工具已连续调用 ${MAXIMUM_STEPS} 轮，回复在此停止`);

    const results: ToolOutcome[] = [];
    for (const call of step.toolCalls) {
      signal.throwIfAborted();
      const result = await ports.runTool(call, signal);
      reply.attachments.push(...(result.generatedAttachments ?? [])); // they are stored, and may have been paid for
      // A stop during the call keeps its attachments but records no result.
      signal.throwIfAborted();
      results.push(result);
      record({
        type: "result",
        toolName: call.name,
        toolCallId: call.id,
        result: result.content,
        isError: result.isError ?? false,
        input: call.arguments,
      });
    }
    // Added only once every call has its result, so the next request has no call left unanswered.
    steps.push({ ...step, results });
    beginsAnew.text = beginsAnew.reasoning = true;
  }
}
