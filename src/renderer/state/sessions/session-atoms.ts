import type { ConversationMeta } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { atom, type Atom } from "jotai";
import { agentDraftsAtom, agentSessionsAtom } from "../agents/session-list";
import type { SessionType } from "../tabs/tab-record";

/** All conversations of the selected Core, archived ones too, in the host's order. */
export const conversationsAtom = atom<readonly ConversationMeta[]>([]);

/** Whether the window has its lists and its tabs. An error says that the first reading failed. */
export const sessionRestoreStatusAtom = atom<"loading" | "ready" | "error">("loading");
/** Raise it to read the lists anew. */
export const sessionRefreshTriggerAtom = atom(0);

/** What the user has typed and not sent, by conversation. */
export const chatDraftsAtom = atom<ReadonlyMap<string, string>>(new Map<string, string>());

/** The drafts of each kind of session. */
export const draftsAtoms = { chat: chatDraftsAtom, agent: agentDraftsAtom };
/** The lists of each kind of session. */
export const sessionListAtoms: Record<SessionType, Atom<readonly ListedSession[]>> = {
  chat: conversationsAtom,
  agent: agentSessionsAtom,
};

/** What conversations and agent sessions have in common, and what a row says of an agent session besides. */
export type ListedSession = Pick<
  AgentSessionRecord,
  | "id"
  | "title"
  | "createdAt"
  | "updatedAt"
  | "pinned"
  | "archived"
  | "draft"
  | "workspaceId"
  | "completedButUnconfirmed"
  | "explorationParentSessionId"
  | "sourceAutomationId"
  | "parentSessionId"
  | "sourceDelegationId"
  | "delegationStatus"
>;
