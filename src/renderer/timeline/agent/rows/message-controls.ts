import type { SDKUserMessage } from "@riziro/shared/agent-messages";
import { atom, type Atom } from "jotai";
import { createContext, type ComponentType } from "react";

export interface TurnControlProps {
  sessionId: string;
  /** The turn's last message of the agent itself, not of a subagent. */
  messageUuid: string;
  /** What it answered; empty when it gave no answer. */
  answer: string;
  isLatest: boolean;
}

export interface PromptControlProps {
  sessionId: string;
  message: SDKUserMessage & { uuid: string };
}

/** What the view around the timeline adds to its messages. Keep the record the same. */
export interface MessageControls {
  sessionId: string;
  /** Buttons beside "copy", under a turn that has ended and under a prompt of the person. */
  Turn: ComponentType<TurnControlProps>;
  Prompt: ComponentType<PromptControlProps>;
  /** Stands in the place of the words of the prompt that `editedUuid` names. */
  PromptEditor: ComponentType<PromptControlProps>;
  editedUuid: Atom<string | undefined>;
}

const Nothing = () => null;

export const MessageControlsContext = createContext<MessageControls>({
  sessionId: "",
  Turn: Nothing,
  Prompt: Nothing,
  PromptEditor: Nothing,
  editedUuid: atom(undefined),
});
