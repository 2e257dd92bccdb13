import type { SDKUserMessage } from "@riziro/shared/agent-messages";
import type { Quote } from "@riziro/shared/quotes";
import { atom, type Atom } from "jotai";
import { createContext, type ComponentType } from "react";

export interface TurnControlProps {
  sessionId: string;
  /** The turn's last message of the agent itself, not of a subagent. */
  messageUuid: string;
  /** What the agent answered; empty when it gave no answer. */
  answer: string;
  isLatest: boolean;
}

export interface PromptControlProps {
  sessionId: string;
  message: SDKUserMessage & { uuid: string };
}

export interface PassageControlProps {
  sessionId: string;
  /** The last message of the turn in which the passage stands. */
  messageUuid: string;
  /** As the reader has chosen it by now. */
  quote(): Quote | undefined;
}

/** What the view around the timeline adds to its messages. Keep the record the same. */
export interface MessageControls {
  sessionId: string;
  /** Buttons beside "copy", under a turn that has ended and under a prompt of the person. */
  Turn: ComponentType<TurnControlProps>;
  Prompt: ComponentType<PromptControlProps>;
  /** Beside "引用", for a passage of a reply. */
  Passage: ComponentType<PassageControlProps>;
  /** Stands in the place of the words of the prompt that `editedUuid` names. */
  PromptEditor: ComponentType<PromptControlProps>;
  editedUuid: Atom<string | undefined>;
}

const Nothing = () => null;

export const MessageControlsContext = createContext<MessageControls>({
  sessionId: "",
  Turn: Nothing,
  Prompt: Nothing,
  Passage: Nothing,
  PromptEditor: Nothing,
  editedUuid: atom(undefined),
});

/** The last message of the turn that is drawn here, once it has ended. */
export const TurnEndContext = createContext<string | undefined>(undefined);
