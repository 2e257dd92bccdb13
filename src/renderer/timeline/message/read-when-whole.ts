import { shortened } from "@riziro/shared";
import { useEffect, useRef, type RefObject } from "react";
import { sayAloud } from "../../lib/say-aloud";
import { spokenTextOf } from "../../lib/spoken-text";

/** Then the stored message has taken the place of the one that was written. */
const SETTLED_MS = 200;
/** Nobody can stop in what is read this way, nor go back. */
const MOST_READ = 400;

/** Who listens hears a reply once, when it is whole. For the element of the message. */
export function useReadWhenWhole(isStreaming = false): RefObject<HTMLElement | null> {
  const message = useRef<HTMLElement>(null);
  useEffect(() => {
    const conversation = message.current?.closest("[role=feed]");
    if (!isStreaming || !conversation) return;
    return () => void setTimeout(() => readLastReplyIn(conversation), SETTLED_MS);
  }, [isStreaming]);
  return message;
}

function readLastReplyIn(conversation: Element): void {
  const replies = [...conversation.querySelectorAll("[data-message-role=assistant]")];
  const isWritten = replies.some(({ ariaBusy }) => ariaBusy === "true");
  if (isWritten || !conversation.checkVisibility()) return;
  const written = [...(replies.at(-1)?.querySelectorAll(".riziro-reading") ?? [])].at(-1);
  const text = written ? spokenTextOf(written) : "";
  sayAloud(shortened(text, MOST_READ, `…… 回复共 ${text.length} 字，按 Page Up 从头阅读`));
}
