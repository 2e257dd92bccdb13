import type * as z from "zod";

export type ToolContent = { type: "text"; text: string } | { type: "image"; data: string; mimeType: string };

export interface ToolOutcome {
  content: ToolContent[];
  isError?: boolean;
}

/** A tool of Riziro's own, defined once. Each runtime turns it into its own form. */
export interface AgentTool<Input extends z.ZodObject = z.ZodObject> {
  /** The tool server that it belongs to. */
  server: string;
  name: string;
  description: string;
  input: Input;
  run(input: z.output<Input>, call: { toolUseId: string; signal: AbortSignal }): Promise<ToolOutcome>;
}

/** As model, permission rules and timeline know it, on both runtimes. */
export const fullToolName = ({ server, name }: Pick<AgentTool, "server" | "name">): string => `mcp__${server}__${name}`;
