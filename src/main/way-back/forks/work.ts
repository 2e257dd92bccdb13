/** What the person has chosen for a piece of work, which goes on in another session. */
import type { SessionPatch, StoredAgentSession } from "../../workplace/sessions";

type Field = keyof SessionPatch & keyof StoredAgentSession;

const pick = (fields: readonly Field[]) => (source: StoredAgentSession) =>
  Object.fromEntries(
    fields.filter((field) => source[field] !== undefined).map((field) => [field, source[field]]),
  ) as SessionPatch;

export const workOf = pick([
  "agentEffort",
  "openAIThinkingLevel",
  "codexFastMode",
  "attachedDirectories",
  "attachedFiles",
  // With the conversation.
  "knowsSecrets",
]);

/** A fork begins under those of its workspace, and keeps only a stricter mode. */
export const rulesOf = pick(["presetId", "presetReference", "permissionMode", "permissionModeSource"]);
