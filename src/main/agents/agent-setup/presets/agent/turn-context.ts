/** What one turn of an agent may do with presets: only what the person's own message asks for. */
import { parseQuotedFileBlocks } from "@riziro/shared/quotes";
import type { RunInitiator } from "@riziro/shared/messages";
import type { PresetReference, PresetChanges } from "@riziro/shared/presets";
import {
  detectPresetIntents,
  isPresetChangeCancellation,
  isPresetChangeConfirmation,
  type PresetOperation,
} from "./intents";

/** A change that waits for the person's word. What they confirm is this, whatever the model says then. */
export interface PresetChangeProposal {
  proposalId: string;
  kind: "update" | "default";
  sessionId: string;
  workspaceSlug: string;
  target: PresetReference;
  /** Of an update: the state of the preset that it starts from. */
  sourceUpdatedAt?: number | undefined;
  currentDefault: PresetReference | undefined;
  update?: PresetChanges;
  /** What the agent may do afterwards and may not now. */
  gains: readonly string[];
  proposalAuditEventId: string;
  createdAt: number;
}

interface PresetTurn {
  sessionId: string;
  workspaceSlug: string | undefined;
  /** Who started it. */
  source: RunInitiator;
  /** As the person has written it. */
  userMessage: string;
  /** The preset that the turn runs under to its end. */
  currentPresetReference: PresetReference;
}

export interface PresetToolContext extends PresetTurn {
  allowedOperations: readonly PresetOperation[];
  /** Only when this turn's message confirms it. */
  pendingChange?: PresetChangeProposal;
}

export type PendingChanges = ReturnType<typeof createPendingChanges>;

/** Holds one proposed change for each session. They are gone when the application quits. */
export function createPendingChanges() {
  const pending = new Map<string, PresetChangeProposal>();
  return {
    get: (sessionId: string) => pending.get(sessionId),
    record: (proposal: PresetChangeProposal) => void pending.set(proposal.sessionId, proposal),
    clear: (sessionId: string) => void pending.delete(sessionId),

    /** Once when a turn begins: a refusal ends what waits. */
    contextOf(turn: PresetTurn): PresetToolContext {
      if (turn.source !== "user") return { ...turn, allowedOperations: [] };
      // What somebody else has written is no wish of the person who quotes it.
      const userMessage = parseQuotedFileBlocks(turn.userMessage).text;
      const proposal = pending.get(turn.sessionId);
      if (proposal && isPresetChangeCancellation(userMessage)) pending.delete(turn.sessionId);
      const intents = detectPresetIntents(userMessage);
      return proposal && isPresetChangeConfirmation(userMessage)
        ? { ...turn, userMessage, allowedOperations: [...intents, "commit_change"], pendingChange: proposal }
        : { ...turn, userMessage, allowedOperations: intents };
    },
  };
}
