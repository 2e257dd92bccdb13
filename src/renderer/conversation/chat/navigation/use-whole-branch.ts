import type { ConversationMessage } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { chatStateOf } from "../state/chat-state";

/** Little enough that neither the host nor the page is held up by one answer. */
const PAGE = 500;

interface WholeBranch {
  /** Newest first. */
  messages: readonly ConversationMessage[];
  hasMore: boolean;
  failure?: string;
}

/** Begins with what is loaded and reads on towards the first message, without drawing any. */
export function useWholeBranch(conversationId: string): WholeBranch & { retry(): void } {
  const store = useStore();
  const [read, setRead] = useState<WholeBranch>(() => {
    const { branch, messages } = chatStateOf(conversationId);
    return { messages: store.get(messages)?.toReversed() ?? [], hasMore: store.get(branch)?.hasMore ?? true };
  });

  useEffect(() => {
    if (!read.hasMore || read.failure !== undefined) return;
    let isCurrent = true;
    desktopAPI.getRecentMessages(conversationId, PAGE, { beforeId: read.messages.at(-1)?.id }).then(
      ({ messages, hasMore }) => isCurrent && setRead({ messages: [...read.messages, ...messages.reverse()], hasMore }),
      (error: unknown) => isCurrent && setRead({ ...read, failure: failureText(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [conversationId, read]);
  return { ...read, retry: () => setRead({ ...read, failure: undefined }) };
}
