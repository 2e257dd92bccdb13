/** What the person says while a turn runs. It is stored once the runtime has taken it, and only then. */
import type { AgentRuntimeAdapter } from "@riziro/agent-core/contract";
import type { SDKUserMessage } from "@riziro/shared/agent-messages";
import type { AgentQueueRequest } from "@riziro/shared/messages";
import type { TurnPrompts } from "../../agent-setup";
import { formatErrorDiagnostics } from "../diagnostics";
import type { RunEntry } from "../ledger/run-entry";
import { sanitizeWindowAgentRequest, type RunRequest } from "../request/run-request";
import { buildTaskContext } from "../request/task-context";
import type { Transcript } from "./transcript";

export interface QueuedInput {
  /** The same message is handed over once, however often it is queued. */
  queue(request: AgentQueueRequest): Promise<void>;
  /** What waits is handed over from now on. */
  open(prompts: TurnPrompts): void;
  /** Refuses what waits and all that comes. */
  close(): void;
}

export const NOT_RUNNING = "会话未运行，无法追加消息";
const HAS_ENDED = "会话已结束，无法追加消息";

export function userMessageOf({ uuid, userMessage, rawUserMessage }: RunRequest): SDKUserMessage {
  const content = [{ type: "text" as const, text: rawUserMessage || userMessage }];
  return { type: "user", uuid, message: { content }, parent_tool_use_id: null };
}

export function createQueuedInput(adapter: AgentRuntimeAdapter, transcript: Transcript, entry: RunEntry): QueuedInput {
  const opened = Promise.withResolvers<TurnPrompts | undefined>();
  const deliveries = new Map<string, Promise<void>>();
  let isClosed = false;

  async function deliver(request: AgentQueueRequest): Promise<void> {
    const { sessionId, uuid, userMessage, mentionedSessionIds, interrupt } = request;
    const prompts = await opened.promise;
    if (!prompts || isClosed) throw new Error(NOT_RUNNING);
    const content = prompts.queuedPromptOf(userMessage, mentionedSessionIds);

    let isTaken = false;
    function onAccepted(): void {
      if (isTaken || isClosed) return;
      isTaken = true;
      const context = buildTaskContext(sanitizeWindowAgentRequest(request));
      transcript.add(userMessageOf(request), context);
      entry.attachInput(context.trigger);
    }
    try {
      await adapter.sendQueuedMessage(
        sessionId,
        { type: "user", uuid, priority: "next", parent_tool_use_id: null, message: { role: "user", content } },
        { interrupt, isCurrent: () => !isClosed, onAccepted },
      );
      onAccepted();
    } catch (error) {
      console.warn(`[Agent 编排] 追加消息未被接收: sessionId=${sessionId}`, formatErrorDiagnostics(error));
    }
    // With these words the page keeps the message, and sends it as a turn of its own.
    if (!isTaken) throw new Error(HAS_ENDED);
  }

  return {
    queue(request) {
      const known = deliveries.get(request.uuid);
      if (known) return known;
      const delivery = deliver(request);
      deliveries.set(request.uuid, delivery);
      delivery.catch(() => deliveries.delete(request.uuid));
      return delivery;
    },
    open: opened.resolve,
    close() {
      isClosed = true;
      opened.resolve(undefined);
    },
  };
}
