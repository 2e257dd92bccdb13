import { pathToFileURL } from "node:url";
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { fullToolName, parametersOf, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";
import { piToolDescription } from "./vocabulary";

export type PiTool = ToolDefinition;
export type PiToolResult = Awaited<ReturnType<PiTool["execute"]>>;

export const textResult = (text: string, details?: unknown): PiToolResult => ({
  content: [{ type: "text", text }],
  details,
});

/** One of the library's own tools. Its path, which is absolute by then, is taken as it stands. */
export function fromLibrary(definition: { name: string }): PiTool {
  const tool = definition as PiTool;
  return {
    ...tool,
    execute(id, input, ...rest) {
      const { path = "" } = input as { path?: string };
      // The library would turn the full-width space of a Chinese name into a plain one, and so mean another file.
      const hasOddSpace = /[^\S ]/.test(path);
      return tool.execute(id, hasOddSpace ? { ...(input as object), path: pathToFileURL(path).href } : input, ...rest);
    },
  };
}

/** The library's form of a tool that is described with zod. */
export function defineTool<Input extends z.ZodObject>(tool: {
  name: string;
  description: string;
  input: Input;
  foreign?: AgentTool["foreign"];
  run(
    input: z.output<Input>,
    call: { toolUseId: string; signal: AbortSignal; approvedInput: Record<string, unknown> },
  ): PiToolResult | Promise<PiToolResult>;
}): PiTool {
  return {
    name: tool.name,
    label: tool.name,
    description: tool.description,
    parameters: parametersOf(tool),
    async execute(toolUseId, input, signal = new AbortController().signal) {
      const parsed = tool.input.safeParse(input);
      if (!parsed.success) throw new Error(z.prettifyError(parsed.error));
      return tool.run(parsed.data, { toolUseId, signal, approvedInput: input as Record<string, unknown> });
    },
  };
}

export function toPiTool(tool: AgentTool): PiTool {
  const definition = defineTool({
    name: tool.knownAs ? tool.name : fullToolName(tool),
    description: tool.foreign ? tool.description : piToolDescription(tool),
    input: tool.input,
    ...(tool.foreign && { foreign: tool.foreign }),
    run: async (input, { toolUseId, signal }) => ({
      ...(await unlessAborted(tool.run(input, { toolUseId, signal }), signal)),
      details: undefined,
    }),
  });
  return tool.runsBesideOthers ? { ...definition, executionMode: "parallel" } : definition;
}

/** The library winds up only when its tools have returned, and not all that they wait for heeds a stop. */
export function unlessAborted<Value>(waiting: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(new Error("Operation aborted"));
    if (signal.aborted) giveUp();
    signal.addEventListener("abort", giveUp);
    void waiting.then(resolve, reject).finally(() => signal.removeEventListener("abort", giveUp));
  });
}
