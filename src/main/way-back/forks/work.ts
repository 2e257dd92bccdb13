/** What was chosen for a piece of work, which goes on in another session. */
import type { AgentSessionChoices } from "@riziro/shared/sessions";
import type { SessionPatch, StoredAgentSession } from "../../workplace/sessions";

/** A fork begins under the rules of its workspace, and keeps only a stricter mode. */
const kindOf: Readonly<Record<keyof AgentSessionChoices | "knowsSecrets", "work" | "rule">> = {
  permissionMode: "rule",
  permissionModeSource: "rule",
  presetId: "rule",
  presetReference: "rule",
  openAIThinkingLevel: "work",
  codexFastMode: "work",
  pptCapabilityActive: "work",
  agentEffort: "work",
  attachedDirectories: "work",
  attachedFiles: "work",
  // With the conversation.
  knowsSecrets: "work",
};

const pick = (wanted: "work" | "rule") => (source: StoredAgentSession) =>
  Object.fromEntries(
    Object.entries(kindOf).flatMap(([field, kind]) => {
      const value = source[field as keyof typeof kindOf];
      return kind === wanted && value !== undefined ? [[field, value]] : [];
    }),
  ) as SessionPatch;

export const workOf = pick("work");
export const rulesOf = pick("rule");
