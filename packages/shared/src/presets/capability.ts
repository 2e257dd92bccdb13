/** What a preset can switch off: groups of the product's own tools, and single tools of them. */
/**
 * "read" looks and changes nothing; "write" adds or changes something that can be put right; "external" acts on the
 * world outside or costs money; "destructive" ends or deletes something for good.
 */
export type CapabilityRisk = "read" | "write" | "external" | "destructive";

export interface CapabilityTool {
  /** As the model knows it, without the name of the server that offers it. */
  readonly name: string;
  readonly label: string;
  readonly hint: string;
  readonly risk: CapabilityRisk;
}

/** The built-in sections of the system prompt that a preset may leave out. */
export const SUPPRESSIBLE_PROMPT_SECTIONS = ["subagents", "memory", "task-graph", "automation"] as const;
export type PromptSectionId = (typeof SUPPRESSIBLE_PROMPT_SECTIONS)[number];

export interface CapabilityGroup<Id extends string = string> {
  readonly id: Id;
  readonly label: string;
  readonly hint: string;
  readonly tools: readonly CapabilityTool[];
  readonly toolNames: readonly string[];
  /** The section that only speaks of this group's tools, and so goes with them. */
  readonly suppressPromptSection?: PromptSectionId;
}

export function capabilityTool(
  name: string,
  label: string,
  hint: string,
  risk: CapabilityRisk = "read",
): CapabilityTool {
  return { name, label, hint, risk };
}

export function capabilityGroup<Id extends string>(input: Omit<CapabilityGroup<Id>, "toolNames">): CapabilityGroup<Id> {
  return { ...input, toolNames: input.tools.map(({ name }) => name) };
}
