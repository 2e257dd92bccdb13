import type { ProductToolName, ProductToolServer } from "@riziro/shared/product-tools";
import * as z from "zod";

export type ToolContent = { type: "text"; text: string } | { type: "image"; data: string; mimeType: string };

export interface ToolOutcome {
  content: ToolContent[];
  isError?: boolean;
  /** The content as data, for the program of a Core: its agents may see it in another way. */
  details?: unknown;
  /** What a rewind of the turn will not take back. */
  left?: LeftBehind | undefined;
}

/** Something outside session and files, such as a todo or a message in a chat. The tool's label says what was done to it. */
export interface LeftBehind {
  /** As people call it. */
  name?: string | undefined;
  /** By which the tool's server finds out whether it is still there (`isThere`). Without one it counts as that. */
  id?: string | undefined;
}

export interface ForeignTool {
  /** As the person has named it. `server` is what a model can call. Of its tools so many are `omitted`. */
  server: { name: string; type: string; omitted?: number };
  /** As the server describes them. It checks them too, so `input` takes anything. */
  parameters: Record<string, unknown>;
  /** So the server says. */
  onlyReads?: boolean;
}

/**
 * What a call does, by which the host decides whether the person is asked. It
 * - "reads": it looks, or at most keeps the agent's own notes,
 * - `{ reads }`: it looks into the file that this argument names,
 * - "browses" with the logins that the person has in the browser,
 * - "interacts" with a page there,
 * - "delegates" to sessions that are judged by themselves,
 * - "remembers" what the person has said, and tells them,
 * - "acts" in any other way, or, so that the person sees each such call,
 * - "schedules" what will run unattended with all rights, or
 * - "deletes" what nobody brings back.
 */
export type ToolEffect =
  "reads" | { reads: string } | "browses" | "interacts" | "delegates" | "remembers" | "acts" | "schedules" | "deletes";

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
  /** What the person reads when they are asked about a call, where its name tells them nothing. */
  title?: string;
  /** What a call is about, as people call it, where the input only has an id. */
  subjectOf?(input: Readonly<Record<string, unknown>>): string | undefined;
  description: string;
  input: Input;
  /** A tool that says nothing acts. One that stands in for a runtime's own has the effect of that one. */
  effect?: ToolEffect;
  /** It acts, and yet nothing of that outlasts a rewind, or nobody would ask for it. */
  leaves?: "nothing";
  /** The tool is slow and touches nothing that others need: the calls of one reply run side by side. */
  runsBesideOthers?: boolean;
  /** For a tool of a person's own server, or of a plugin. */
  foreign?: ForeignTool;
  run(input: z.output<Input>, call: { toolUseId: string; signal: AbortSignal }): Promise<ToolOutcome>;
}

/** As a runtime's library knows it that has tools of servers. */
export const fullToolName = ({ server, name }: Pick<AgentTool, "server" | "name">): string => `mcp__${server}__${name}`;

/** As permission rules, presets and timeline know it, on every runtime. */
export const knownToolName = (tool: Pick<AgentTool, "server" | "name" | "knownAs">): string =>
  tool.knownAs ?? fullToolName(tool);

export const findTool = (tools: readonly AgentTool[], toolName: string): AgentTool | undefined =>
  tools.find((tool) => knownToolName(tool) === toolName);

/** What a model is told of a tool's parameters. */
export function parametersOf({ input, foreign }: Pick<AgentTool, "input" | "foreign">): Record<string, unknown> {
  if (foreign) return withoutItsName(foreign.parameters);
  const known = parameters.get(input) ?? withoutItsName(z.toJSONSchema(input, { io: "input", unrepresentable: "any" }));
  parameters.set(input, known);
  return known;
}

const parameters = new WeakMap<z.ZodObject, Record<string, unknown>>();
/** Some providers refuse a schema that names its own. */
const withoutItsName = ({ $schema: _, ...schema }: Record<string, unknown>) => schema;

/** Whoever acts says with each outcome what of it a rewind leaves behind, unless that is always nothing. */
type OutcomeOf<Effect, Leaves> = Effect extends "remembers" | "acts" | "schedules" | "deletes" | undefined
  ? Leaves extends "nothing"
    ? ToolOutcome
    : ToolOutcome & { left: LeftBehind | undefined }
  : ToolOutcome;

/**
 * Lets `run` know its input's type, in a list of tools that do not. An `input` that is a function is the same in every
 * turn, and built once: to build those of all tools takes longer than the rest of what a turn needs to begin.
 */
export function defineAgentTool<
  Input extends z.ZodObject,
  Effect extends ToolEffect | undefined = undefined,
  Leaves extends "nothing" | undefined = undefined,
>({
  input,
  ...tool
}: Omit<AgentTool<Input>, "server" | "name" | "input" | "foreign" | "effect" | "leaves" | "run"> & {
  server: ProductToolServer;
  name: ProductToolName;
  input: Input | (() => Input);
  effect?: Effect;
  leaves?: Leaves;
  run(...call: Parameters<AgentTool<Input>["run"]>): Promise<OutcomeOf<Effect, Leaves>>;
}): AgentTool {
  return { ...tool, input: typeof input === "function" ? inputOf(fullToolName(tool), input) : input } as AgentTool;
}

const inputs = new Map<string, z.ZodObject>();
function inputOf(toolName: string, create: () => z.ZodObject): z.ZodObject {
  const input = inputs.get(toolName) ?? create();
  inputs.set(toolName, input);
  return input;
}

export const textOutcome = (text: string): ToolOutcome => ({ content: [{ type: "text", text }] });
export const jsonOutcome = (value: unknown): ToolOutcome => textOutcome(JSON.stringify(value, null, 2));
