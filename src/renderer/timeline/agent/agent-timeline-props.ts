import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { Atom } from "jotai";
import type { ReactNode } from "react";

/** What the reader can ask for from inside the timeline. One that is absent is not offered. Keep the record the same. */
export interface AgentActions {
  /** Sends the last prompt again. */
  onRetry?(): void;
  onRetryInNewSession?(): void;
  onCompact?(): void;
  /** Sends this as the person's next message. */
  onReply?(text: string): void;
  /** Opens the composer's list of models. */
  onSelectModel?(): void;
}

export interface AgentTimelineProps {
  sessionId: string;
  /**
   * The stored messages that are loaded, then those of the running turn: in log order, each once. One that did not
   * change stays the same object. It is an atom so that a piece of a reply redraws nothing around the timeline.
   */
  messagesAtom: Atom<readonly SDKMessage[]>;
  isLoaded: boolean;
  /** There are older messages; `onLoadMore` puts them in front. */
  hasMore: boolean;
  onLoadMore(): Promise<void>;
  actions: AgentActions;
  /** The session's model, for turns that name none. */
  sessionModelId?: string;
  /** Shown when there is no message. */
  emptyState?: ReactNode;
}
