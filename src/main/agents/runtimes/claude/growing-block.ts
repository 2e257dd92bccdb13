import { randomUUID } from "node:crypto";
import type { SDKPartialAssistantMessage } from "@anthropic-ai/claude-agent-sdk/core";
import { createLatestValueThrottle } from "@riziro/agent-core/throttle";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import type { SDKAssistantMessage, SDKContentBlock } from "@riziro/shared/agent-messages";
import { hostToolName } from "./tools";

/** Each partial message holds the whole block so far, so there are no more of them than an eye can follow. */
const PARTIAL_EVERY_MS = 33;

/**
 * The block of the main agent's reply that is being written. The library gives each finished block a message of its
 * own, but tells its uuid only then; so the uuid is made here, and the finished message takes it over.
 */
export function createGrowingBlock(
  request: Pick<AgentQueryRequest, "tools">,
  emit: (message: SDKAssistantMessage) => void,
) {
  let uuid = randomUUID();
  let reply: Pick<SDKAssistantMessage, "session_id"> & { model?: string } = {};
  let block: SDKContentBlock | undefined;

  const asMessage = (content: SDKContentBlock): SDKAssistantMessage => ({
    type: "assistant",
    uuid,
    session_id: reply.session_id,
    parent_tool_use_id: null,
    message: { role: "assistant", model: reply.model, content: [content] },
  });

  const partials = createLatestValueThrottle(
    (content: SDKContentBlock) => emit({ ...asMessage(content), _partial: true }),
    PARTIAL_EVERY_MS,
  );
  const grow = (grown: SDKContentBlock) => partials.schedule((block = grown));

  /** The uuid for the finished block. A block that is given up, as before a retry, leaves its uuid to the next one. */
  function finish(): string {
    const finished = uuid;
    partials.drop();
    [uuid, block] = [randomUUID(), undefined];
    return finished;
  }

  return {
    finish,
    read({ event, session_id }: SDKPartialAssistantMessage): void {
      if (event.type === "message_start") reply = { session_id, model: event.message.model };
      else if (event.type === "content_block_start") {
        const begun = event.content_block;
        block = undefined;
        // The input of a call is shown when it is whole; until then, that there is one.
        if (begun.type === "tool_use")
          grow({ type: "tool_use", id: begun.id, name: hostToolName(begun.name, request), input: {} });
      } else if (event.type === "content_block_delta" && event.delta.type === "text_delta") {
        grow({ type: "text", text: (block?.type === "text" ? block.text : "") + event.delta.text });
      } else if (event.type === "content_block_delta" && event.delta.type === "thinking_delta") {
        grow({ type: "thinking", thinking: (block?.type === "thinking" ? block.thinking : "") + event.delta.thinking });
      }
    },
    /** What the person has read stays, also when the program never finishes it. */
    close(): void {
      if (block && block.type !== "tool_use") emit(asMessage(block));
      finish();
    },
  };
}
