/**
 * The bulky part of the session index: which entries of the pi engine belong to which messages, and its file
 * checkpoints. It lies in a file of its own, so that a new title does not write all of it again.
 */
import type { AgentSessionIndex, StoredAgentSession } from "./session-index";

export interface PiStateDocument {
  version: 1;
  states: Record<string, PiSessionState>;
}

export interface PiSessionState {
  entryBindings?: StoredAgentSession["piEntryBindings"];
  fileCheckpoints?: StoredAgentSession["piFileCheckpoints"];
}

export function getPiStatePath(sessionIndexPath: string): string {
  return sessionIndexPath.replace(/(\.json)?$/, ".pi-state.json");
}

export function isPiStateDocument(value: unknown): value is PiStateDocument {
  if (typeof value !== "object" || value === null) return false;
  const { version, states } = value as { version?: unknown; states?: unknown };
  return version === 1 && typeof states === "object" && states !== null && !Array.isArray(states);
}

interface SplitIndex {
  light: AgentSessionIndex;
  states: PiStateDocument["states"];
}

export function splitPiState(index: AgentSessionIndex): SplitIndex {
  const states: [string, PiSessionState][] = [];
  const sessions = index.sessions.map((whole) => {
    if (!whole.piEntryBindings && !whole.piFileCheckpoints) return whole;
    const { piEntryBindings, piFileCheckpoints, ...session } = whole;
    states.push([session.id, { entryBindings: piEntryBindings, fileCheckpoints: piFileCheckpoints }]);
    return session;
  });
  return { light: { ...index, sessions }, states: Object.fromEntries(states) };
}

export function joinPiState({ light, states }: SplitIndex): AgentSessionIndex {
  const sessions = light.sessions.map((session) => {
    const { entryBindings, fileCheckpoints } = (Object.hasOwn(states, session.id) && states[session.id]) || {};
    return {
      ...session,
      ...(entryBindings && { piEntryBindings: entryBindings }),
      ...(fileCheckpoints && { piFileCheckpoints: fileCheckpoints }),
    };
  });
  return { ...light, sessions };
}
