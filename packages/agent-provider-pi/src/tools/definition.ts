import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { fullToolName, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";

export type PiTool = ToolDefinition;
export type PiToolResult = Awaited<ReturnType<PiTool["execute"]>>;

export const textResult = (text: string, details?: unknown): PiToolResult => ({
  content: [{ type: "text", text }],
  details,
});

/** The library's form of a tool that is described with zod. */
export function defineTool<Input extends z.ZodObject>(tool: {
  name: string;
  description: string;
  input: Input;
  run(
    input: z.output<Input>,
    call: { toolUseId: string; signal: AbortSignal; approvedInput: Record<string, unknown> },
  ): PiToolResult | Promise<PiToolResult>;
}): PiTool {
  const parameters = z.toJSONSchema(tool.input, { io: "input", unrepresentable: "any" });
  delete parameters.$schema; // some providers refuse it
  return {
    name: tool.name,
    label: tool.name,
    description: tool.description,
    parameters: { ...parameters },
    async execute(toolUseId, input, signal = new AbortController().signal) {
      const parsed = tool.input.safeParse(input);
      if (!parsed.success) throw new Error(z.prettifyError(parsed.error));
      return tool.run(parsed.data, { toolUseId, signal, approvedInput: input as Record<string, unknown> });
    },
  };
}

export function toPiTool(tool: AgentTool): PiTool {
  return defineTool({
    name: fullToolName(tool),
    description: tool.description,
    input: tool.input,
    run: async (input, { toolUseId, signal }) => ({
      ...(await tool.run(input, { toolUseId, signal })),
      details: undefined,
    }),
  });
}
