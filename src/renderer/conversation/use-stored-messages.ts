/*
 * Holds the newest stored messages of one conversation in React state and renews them from the
 * host. Each read asks for the whole window again, never for a further page, so the window's size
 * is kept between reads and only grows. A change in `storedTurnAtom` either adds the new question
 * at once or, when it carries none, starts a read, and the live reply is taken away after that.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useCallback, useEffect, useRef, useState } from "react";
import { desktopAPI } from "../lib/desktop-api";
import { replyAtomOf, storedTurnAtom } from "./live-replies";

const PAGE = 60;

interface Stored {
  messages: readonly ConversationMessage[];
  hasMore: boolean;
}

/** The newest messages of the branch that the user sees, and more of them as they are asked for. */
export function useStoredMessages(conversationId: string) {
  const store = useStore();
  const [stored, setStored] = useState<Stored | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const limit = useRef(PAGE);
  const newest = useRef(0);

  const read = useCallback(async () => {
    // Reads can overlap. One begun for 60 messages that answers after one for 180 has begun finds
    // its number outdated and changes nothing.
    const current = ++newest.current;
    try {
      const { messages, hasMore } = await desktopAPI.getRecentMessages(conversationId, limit.current);
      if (current !== newest.current) return;
      setFailure(null);
      setStored((before) => ({ hasMore, messages: keepUnchanged(before?.messages ?? [], messages) }));
    } catch (error) {
      if (current === newest.current) setFailure(error instanceof Error ? error.message : String(error));
      // Passed on even when outdated, because `loadMore` hands this promise to its caller and the
      // live reply must stay after a failure.
      throw error;
    }
  }, [conversationId]);

  useEffect(() => {
    void read().catch(() => {});
    return store.sub(storedTurnAtom, () => {
      const event = store.get(storedTurnAtom);
      if (event?.conversationId !== conversationId) return;
      const { question } = event;
      if (question) {
        setStored((before) => before && { ...before, messages: withMessage(before.messages, question) });
        return;
      }
      // The reply leaves its live place only once it stands among the stored ones.
      const live = replyAtomOf(conversationId);
      // A reply that is streaming by the time the read ends is a newer one and is kept.
      read().then(
        () => store.set(live, (reply) => (reply?.streaming ? reply : null)),
        () => {},
      );
    });
  }, [store, conversationId, read]);

  const loadMore = useCallback(() => {
    // 60 becomes 180, then 300.
    limit.current += PAGE * 2;
    return read();
  }, [read]);
  const reload = useCallback(() => void read().catch(() => {}), [read]);
  return { stored, failure, reload, loadMore };
}

function withMessage(messages: readonly ConversationMessage[], message: ConversationMessage) {
  // A read may have brought the question already.
  return messages.some(({ id }) => id === message.id) ? messages : [...messages, message];
}

/** A message that did not change stays the same object, so that it is not drawn again. */
function keepUnchanged(before: readonly ConversationMessage[], after: readonly ConversationMessage[]) {
  const known = new Map(before.map((message) => [message.id, message]));
  return after.map((message) => {
    const old = known.get(message.id);
    return old && JSON.stringify(old) === JSON.stringify(message) ? old : message;
  });
}
