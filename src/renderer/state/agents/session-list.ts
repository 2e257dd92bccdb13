import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { atom } from "jotai";
import type { Store } from "../core-target/core-target-atoms";
import { upsertAgentSessionMeta } from "./upsert-session";

/** All agent sessions of the selected Core, archived ones and drafts too, the newest first. */
export const agentSessionsAtom = atom<readonly AgentSessionRecord[]>([]);
export const agentSessionsByIdAtom = atom((get) => new Map(get(agentSessionsAtom).map((each) => [each.id, each])));

/** Whether sessions and workspaces have been read. Raise `sessionRefreshTriggerAtom` to try again after an error. */
export const agentListStatusAtom = atom<"loading" | "ready" | "error">("loading");

/** What the person has typed and not sent, by session. */
export const agentDraftsAtom = atom<ReadonlyMap<string, string>>(new Map<string, string>());

export interface PendingAgentMessage {
  sessionId: string;
  message: string;
  /** What the conversation shows in its place, where it holds instructions that are none of the person's business. */
  shownText?: string;
  additionalDirectories?: string[];
}

/** First messages that wait until they can be sent, whatever the window shows. */
export const pendingAgentMessagesAtom = atom<readonly PendingAgentMessage[]>([]);

export const sendWhenReady = (store: Store, message: PendingAgentMessage): void =>
  store.set(pendingAgentMessagesAtom, (waiting) => [...waiting, message]);

/** Shows a session as the host has just given it, unless a newer one is shown already. */
export function showAgentSession(store: Store, session: AgentSessionRecord): void {
  showWaitingSessions(store);
  store.set(agentSessionsAtom, (list) => upsertAgentSessionMeta(list, session));
}

export function hideSession(store: Store, sessionId: string): void {
  showWaitingSessions(store);
  store.set(agentSessionsAtom, (list) => list.filter(({ id }) => id !== sessionId));
}

const restMs = 50;
/** By id, what is shown after the rest. */
const waiting = new Map<string, AgentSessionRecord>();
let rest: number | undefined;

/**
 * `showAgentSession` for what the host pushes. An agent that shares its work has hundreds of changes follow each other,
 * and each would draw the lists and all tabs anew: the first shows at once, and those that follow it closely show
 * together.
 */
export function showSessionsTogether(store: Store, session: AgentSessionRecord): void {
  waiting.set(session.id, session);
  if (rest === undefined) showThenRest();

  function showThenRest(): void {
    rest = waiting.size > 0 ? window.setTimeout(showThenRest, restMs) : undefined;
    showWaitingSessions(store);
  }
}

/** For who decides something by the list, and cannot wait. */
export function showWaitingSessions(store: Store): void {
  if (waiting.size === 0) return;
  const sessions = [...waiting.values()];
  waiting.clear();
  store.set(agentSessionsAtom, (list) => sessions.reduce<readonly AgentSessionRecord[]>(upsertAgentSessionMeta, list));
}

/** Sessions that still wait to be shown belong to another Core. */
export const forgetWaitingSessions = (): void => waiting.clear();
