/** What a preset can switch off: groups of the product's own tools, and single tools of them. */
/**
 * "read" looks and changes nothing; "write" adds or changes something that can be put right; "external" acts on the
 * world outside or costs money; "destructive" ends or deletes something for good.
 */
export type CapabilityRisk = "read" | "write" | "external" | "destructive";

export interface CapabilityTool<Name extends string = string> {
  /** As the model knows it, without the name of the server that offers it. */
  readonly name: Name;
  readonly label: string;
  readonly hint: string;
  readonly risk: CapabilityRisk;
}

/** The built-in sections of the system prompt that a preset may leave out. */
export const SUPPRESSIBLE_PROMPT_SECTIONS = ["subagents", "memory", "task-graph", "automation"] as const;
export type PromptSectionId = (typeof SUPPRESSIBLE_PROMPT_SECTIONS)[number];

export interface CapabilityGroup<Id extends string = string, Tool extends CapabilityTool = CapabilityTool> {
  readonly id: Id;
  readonly label: string;
  readonly hint: string;
  readonly tools: readonly Tool[];
  readonly toolNames: readonly string[];
  /** The section that only speaks of this group's tools, and so goes with them. */
  readonly suppressPromptSection?: PromptSectionId;
}

export function capabilityTool<Name extends string>(
  name: Name,
  label: string,
  hint: string,
  risk: CapabilityRisk = "read",
): CapabilityTool<Name> {
  return { name, label, hint, risk };
}

export function capabilityGroup<Id extends string, Tool extends CapabilityTool>(
  input: Omit<CapabilityGroup<Id, Tool>, "toolNames">,
): CapabilityGroup<Id, Tool> {
  return { ...input, toolNames: input.tools.map(({ name }) => name) };
}
