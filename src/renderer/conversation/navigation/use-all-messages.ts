import { useEffect, useState } from "react";
import { failureText } from "../../lib/failure-text";
import type { ListedMessage } from "../../timeline/one-line/message-line";

/** Some messages, the newest first, and the way to those before them. */
export interface MessageStretch {
  messages: readonly ListedMessage[];
  earlier?: (() => Promise<MessageStretch>) | undefined;
}

/** Little enough that neither the host nor the page is held up by one answer. */
export const STRETCH_LENGTH = 500;

/** Begins with what is loaded and reads on towards the first message, without drawing any. */
export function useAllMessages(loaded: () => MessageStretch) {
  const [read, setRead] = useState<MessageStretch & { failure?: string }>(loaded);

  useEffect(() => {
    if (read.failure !== undefined) return;
    let isCurrent = true;
    read.earlier?.().then(
      ({ messages, earlier }) => isCurrent && setRead({ messages: [...read.messages, ...messages], earlier }),
      (error: unknown) => isCurrent && setRead({ ...read, failure: failureText(error) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [read]);

  const { messages, failure } = read;
  return {
    messages,
    failure,
    hasMore: read.earlier !== undefined,
    retry: () => setRead({ ...read, failure: undefined }),
  };
}
