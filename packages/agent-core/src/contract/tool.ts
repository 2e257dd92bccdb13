import * as z from "zod";

export type ToolContent = { type: "text"; text: string } | { type: "image"; data: string; mimeType: string };

export interface ToolOutcome {
  content: ToolContent[];
  isError?: boolean;
}

export interface ForeignTool {
  /** As the person has named it. `server` is what a model can call. */
  server: { name: string; type: string };
  /** As the server describes them. It checks them too, so `input` takes anything. */
  parameters: Record<string, unknown>;
}

/** A tool that the host runs, defined once. Each runtime turns it into its own form. */
export interface AgentTool<Input extends z.ZodObject = z.ZodObject> {
  /** The tool server that it belongs to. */
  server: string;
  name: string;
  /**
   * For a tool that counts among a runtime's own. The model calls it by its plain name, and permission rules, presets
   * and timeline know it by this one.
   */
  knownAs?: string;
  description: string;
  input: Input;
  /** It is slow and touches nothing that others need: the calls of one reply run side by side. */
  runsBesideOthers?: boolean;
  /** For a tool of a person's own server. */
  foreign?: ForeignTool;
  run(input: z.output<Input>, call: { toolUseId: string; signal: AbortSignal }): Promise<ToolOutcome>;
}

/** As model, permission rules and timeline know it, on both runtimes. */
export const fullToolName = ({ server, name }: Pick<AgentTool, "server" | "name">): string => `mcp__${server}__${name}`;

/** What a model is told of a tool's parameters. */
export function parametersOf({ input, foreign }: Pick<AgentTool, "input" | "foreign">) {
  const { $schema: _, ...parameters } =
    foreign?.parameters ?? z.toJSONSchema(input, { io: "input", unrepresentable: "any" });
  return parameters as Record<string, unknown>; // some providers refuse a schema that names its own
}

/** Lets `run` know its input's type, in a list of tools that do not. */
export const defineAgentTool = <Input extends z.ZodObject>(tool: AgentTool<Input>): AgentTool => tool;

export const textOutcome = (text: string): ToolOutcome => ({ content: [{ type: "text", text }] });
export const jsonOutcome = (value: unknown): ToolOutcome => textOutcome(JSON.stringify(value, null, 2));
