import type { RuntimeGuidance } from "@riziro/agent-core/contract";
import type { AgentSessionRecord } from "@riziro/shared/messages";
import type { TurnToPrompt } from "./interface";
import type { ProjectCandidate } from "./project-candidates";

type BehaviorRole = "main" | "sub" | "independent";

/** All that the system prompt is made of. Nothing in it changes with the clock: providers keep a prompt that stays the same. */
export interface PromptContext extends TurnToPrompt {
  /** What only agents on this runtime are told. */
  guidance: RuntimeGuidance;
  platform: string;
  projectCandidates: readonly ProjectCandidate[];
  projectInstructions: string;
  /** Empty where the runtime tells of the Skills. */
  skillCatalog: string;
  /** What the model can really call in this turn. Guidance for anything else stays out. */
  toolNames: readonly string[];
}

export function behaviorRoleOf({
  sourceDelegationId,
  parentSessionId,
  delegationRelation,
}: AgentSessionRecord): BehaviorRole {
  if (!sourceDelegationId || !parentSessionId) return "main";
  return delegationRelation === "independent" ? "independent" : "sub";
}

/** The name under which the model finds the tool, with its server in front when it has one. */
export const toolNamed = ({ toolNames }: PromptContext, name: string) =>
  toolNames.find((loaded) => loaded === name || loaded.endsWith(`__${name}`));

export const hasServer = ({ toolNames }: PromptContext, server: string) =>
  toolNames.some((name) => name.startsWith(`mcp__${server}__`));

export const isSuppressed = ({ policy }: PromptContext, section: string) =>
  policy.suppressPromptSections.includes(section);
