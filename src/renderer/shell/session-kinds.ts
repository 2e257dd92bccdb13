/*
 * Puts chat conversations and agent sessions behind one interface, so that callers look up
 * `sessionKinds[type]` instead of branching. The two entries call the desktop API for their own
 * kind and even out ids, titles and result shapes. Renaming, retitling, pinning and archiving pass
 * their pending answer to `show`, which alone decides whether it still reaches the store. Removal
 * waits for the host and then clears the local traces, while `reveal` just leaves a request in an
 * atom.
 */
import type { ConversationMeta } from "@riziro/shared/messages";
import { Bot, MessageSquare, type LucideIcon } from "lucide-react";
import { forgetDraftAttachments } from "../attachments";
import { foundMessageAtom, modelOf } from "../conversation/chat";
import { desktopAPI } from "../lib/desktop-api";
import { conversationsAtom, markCore, type SessionType, type Store } from "../state";
import { hideSession, showAgentSession } from "../state/agents";
import { forgetEditedMessages } from "../state/drafts/edited-messages";
import { revealRequestAtom } from "../timeline";
import type { ListedMessage } from "../timeline/one-line/message-line";

/** A place in a message at which the searched words stand. */
export interface ContentHit {
  id: string;
  title: string;
  archived: boolean;
  /** Missing when the message has been cut off since. */
  messageId?: string;
  snippet: { text: string; start: number; length: number };
}

/** All in which conversations and agent sessions differ for the rows, tabs, search and preview that serve both. */
interface SessionKind {
  icon: LucideIcon;
  modeName: string;
  /** What people call one. */
  noun: string;

  // These changes show the host's answer in the list.
  rename(store: Store, id: string, title: string): Promise<void>;
  regenerateTitle(store: Store, id: string): Promise<void>;
  togglePin(store: Store, id: string): Promise<void>;
  toggleArchive(store: Store, id: string): Promise<void>;
  remove(store: Store, id: string): Promise<void>;

  readEnd(id: string, count: number): Promise<{ messages: readonly ListedMessage[]; total: number }>;
  searchContent(query: string): Promise<ContentHit[]>;
  /** Brings a message into view once its session's tab is in front. */
  reveal(store: Store, id: string, messageId: string, query: string): void;
}

const chat: SessionKind = {
  icon: MessageSquare,
  modeName: "Chat",
  noun: "对话",
  rename: (store, id, title) => show(store, desktopAPI.updateConversationTitle(id, title), showConversation),
  regenerateTitle(store, id) {
    // There may be no model for this conversation; then both ids go to the host as undefined.
    const model = modelOf(store, id);
    return show(store, desktopAPI.regenerateConversationTitle(id, model?.channelId, model?.modelId), showConversation);
  },
  togglePin: (store, id) => show(store, desktopAPI.togglePinConversation(id), showConversation),
  toggleArchive: (store, id) => show(store, desktopAPI.toggleArchiveConversation(id), showConversation),
  // The host comes first: if it rejects, the await throws and the drafts, edited messages and list
  // entry all stay as they were.
  async remove(store, id) {
    await desktopAPI.deleteConversation(id);
    forgetDraftAttachments(id);
    forgetEditedMessages(id);
    store.set(conversationsAtom, (list) => list.filter((each) => each.id !== id));
  },
  readEnd: (id, count) => desktopAPI.getRecentMessages(id, count),
  // A hit in a discarded version carries no `messageId`, because spreading `false` adds no key.
  // The other hits keep theirs, and a missing `archived` counts as false.
  searchContent: async (query) =>
    (await desktopAPI.searchConversationMessages(query)).map((hit) => ({
      id: hit.conversationId,
      title: hit.conversationTitle,
      archived: hit.archived ?? false,
      ...(hit.version?.source !== "discarded" && { messageId: hit.messageId }),
      snippet: { text: hit.snippet, start: hit.matchStart, length: hit.matchLength },
    })),
  reveal: (store, conversationId, messageId, query) =>
    store.set(foundMessageAtom, { conversationId, messageId, query }),
};

const agent: SessionKind = {
  icon: Bot,
  modeName: "Agent",
  noun: "会话",
  rename: (store, id, title) => show(store, desktopAPI.updateAgentSessionTitle(id, title), showAgentSession),
  regenerateTitle: (store, id) => show(store, desktopAPI.regenerateAgentSessionTitle(id), showAgentSession),
  togglePin: (store, id) => show(store, desktopAPI.togglePinAgentSession(id), showAgentSession),
  toggleArchive: (store, id) => show(store, desktopAPI.toggleArchiveAgentSession(id), showAgentSession),
  async remove(store, id) {
    await desktopAPI.deleteAgentSession(id);
    forgetDraftAttachments(id);
    hideSession(store, id);
  },
  // The host returns the whole index, so the cut is made here. With 50 entries and a count of 20,
  // the last 20 are returned with a total of 50, and each preview takes the place of the content.
  async readEnd(id, count) {
    const entries = await desktopAPI.getAgentNavigationIndex(id);
    const messages = entries.slice(-count).map(({ preview, ...entry }) => ({ ...entry, content: preview }));
    return { messages, total: entries.length };
  },
  searchContent: async (query) =>
    (await desktopAPI.searchAgentSessionMessages(query)).map((hit) => ({
      id: hit.sessionId,
      title: hit.sessionTitle,
      archived: hit.archived,
      messageId: hit.messageId,
      snippet: { text: hit.snippet, start: hit.matchStart, length: hit.matchLength },
    })),
  // The request names only the message, so the session id goes unused here, unlike in the chat
  // entry.
  reveal: (store, _, messageId, query) => store.set(revealRequestAtom, { messageId, query }),
};

export const sessionKinds: Readonly<Record<SessionType, SessionKind>> = { agent, chat };
export const sessionTypes = ["agent", "chat"] as const satisfies readonly SessionType[];

async function show<Session>(
  store: Store,
  answer: Promise<Session | null>,
  put: (store: Store, session: Session) => void,
) {
  // The mark must be taken before the await. An answer that arrives after the core has changed is
  // dropped, and so is a null one; a rejection passes on to the caller.
  const isSameCore = markCore(store);
  const session = await answer;
  if (session && isSameCore()) put(store, session);
}

function showConversation(store: Store, changed: ConversationMeta): void {
  // Replaces the entry in its place by id. A conversation that has left the list meanwhile is not
  // added again.
  store.set(conversationsAtom, (list) => list.map((each) => (each.id === changed.id ? changed : each)));
}
