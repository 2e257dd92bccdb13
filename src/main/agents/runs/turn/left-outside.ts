/** Notes with each call what it has left where no rewind reaches. The log has it then, whatever becomes of the tool. */
import { knownToolName, type AgentTool, type ToolOutcome } from "@riziro/agent-core/contract";
import type { LeftOutside, SDKMessage } from "@riziro/shared/agent-messages";
import { labelOfOwnTool, readableToolName } from "@riziro/shared/product-tools";

export function createLeftOutside() {
  /** By the ids of the tool uses. */
  const left = new Map<string, LeftOutside>();
  return {
    noting: (tool: AgentTool): AgentTool => ({
      ...tool,
      async run(input, call) {
        const { left: thing, ...outcome } = await tool.run(input, call);
        const found = outcome.isError ? undefined : leftBy(tool, thing);
        if (found) left.set(call.toolUseId, found);
        return outcome;
      },
    }),

    async *withNotes(stream: AsyncIterable<SDKMessage>): AsyncGenerator<SDKMessage> {
      for await (const said of stream) {
        if (left.size === 0 || said.type !== "user" || typeof said.message.content === "string") yield said;
        else {
          const content = said.message.content.map((block) => {
            const riziroLeft = block.type === "tool_result" ? left.get(block.tool_use_id) : undefined;
            return riziroLeft ? { ...block, riziroLeft } : block;
          });
          yield { ...said, message: { ...said.message, content } };
        }
      }
    },
  };
}

/** What a person's own server has done, only that server knows. Unless it says that it only reads, something may be left. */
function leftBy(tool: AgentTool, thing: ToolOutcome["left"]): LeftOutside | undefined {
  const { foreign, title, server } = tool;
  const { name, id } = thing ?? {};
  if (!thing && (!foreign || foreign.onlyReads)) return undefined;
  const toolName = knownToolName(tool);
  const deed = title ?? labelOfOwnTool(toolName) ?? readableToolName(toolName);
  return { what: name ? `${deed}「${name}」` : deed, ...(id && { record: { server, id } }) };
}
