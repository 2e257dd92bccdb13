import { atom, type Atom, type PrimitiveAtom } from "jotai";
import type { ListedMessage } from "../../../timeline/one-line/message-line";
import type { LiveReply } from "../../../timeline";
import { upToQuestion, type LoadedBranch } from "./loaded-branch";

interface ChatReply extends LiveReply {
  /** The message that it answers, when that is a stored one. */
  questionId?: string;
  /** Why it has ended too early. */
  error?: string;
}

/** What is known of a question that a Core keeps. */
export interface CoreReceipt {
  runId: string;
  label: string;
  /** The question waits for an answer, or the Core works on it. */
  state?: "sent" | "accepted" | undefined;
}

/** What a window holds of one conversation, whether its tab is in front or not. */
export interface ChatState {
  /** Null until it has been read. */
  readonly branch: PrimitiveAtom<LoadedBranch | null>;
  /** The branch's messages without what followed a question that is being answered anew. */
  readonly messages: Atom<LoadedBranch["messages"] | undefined>;
  /** A stretch far before them, shown in their place since the user has jumped there. */
  readonly excerpt: PrimitiveAtom<LoadedBranch | null>;
  /** The beginnings of the messages that were not loaded when it was read. */
  readonly outline: PrimitiveAtom<readonly ListedMessage[]>;
  readonly readFailure: PrimitiveAtom<string | null>;
  /** The reply that is being written, until it stands among the messages. */
  readonly reply: PrimitiveAtom<ChatReply | null>;
  readonly isReplying: Atom<boolean>;
  readonly isStopping: PrimitiveAtom<boolean>;
  /** The last reply is being stopped, or read back from the host. The next question waits for that. */
  settling?: Promise<unknown> | undefined;
  /** Until the question is answered. */
  readonly receipt: PrimitiveAtom<CoreReceipt | null>;
  /** What went wrong and is stored with no message. */
  readonly error: PrimitiveAtom<string | null>;
  /** The question that is being changed in its place. */
  readonly editingId: PrimitiveAtom<string | null>;
  /** The last reply that this window came to follow by what was told of it. */
  joinedRunId?: string;
  /** The conversation's Core cannot be reached. */
  isCutOff?: boolean;
  /** Counts the readings of the newest messages: only the last may show what it got. */
  reading: number;
  /** The model that is to name the conversation once the next reply is complete. */
  naming?: { channelId: string; modelId: string };
}

export const chatStates = new Map<string, ChatState>();

export function chatStateOf(conversationId: string): ChatState {
  let state = chatStates.get(conversationId);
  if (!state) chatStates.set(conversationId, (state = createChatState()));
  return state;
}

function createChatState(): ChatState {
  const branch = atom<LoadedBranch | null>(null);
  const reply = atom<ChatReply | null>(null);
  const questionId = atom((get) => get(reply)?.questionId);
  return {
    branch,
    messages: atom((get) => {
      const messages = get(branch)?.messages;
      return messages && upToQuestion(messages, get(questionId));
    }),
    excerpt: atom<LoadedBranch | null>(null),
    outline: atom<readonly ListedMessage[]>([]),
    readFailure: atom<string | null>(null),
    reply,
    isReplying: atom((get) => get(reply)?.streaming ?? false),
    isStopping: atom(false),
    receipt: atom<CoreReceipt | null>(null),
    error: atom<string | null>(null),
    editingId: atom<string | null>(null),
    reading: 0,
  };
}

/** `work` ends the last reply; it never rejects. */
export function settle(state: ChatState, work: Promise<unknown>): void {
  const whole = Promise.all([state.settling, work]).then(() => {
    if (state.settling === whole) state.settling = undefined;
  });
  state.settling = whole;
}
