import { atom, useAtom } from "jotai";
import { useLayoutEffect } from "react";
import { useConversationScroll } from "../scroller/conversation";
import { focusMessage } from "../scroller/message-keys";
import { findElementByAttribute } from "../scroller/scroll-position";
import { markRevealed, matchesIn } from "../../ui/revealed";

const TOP_OFFSET = 24;

export interface RevealRequest {
  messageId: string;
  /** The words that the user looks for. */
  query?: string;
}

/** The message that the user wants to see, until it has been brought into view. */
export const revealRequestAtom = atom<RevealRequest | null>(null);

/** Shows nothing; answers the request once the message stands in its conversation. */
export function MessageRevealer() {
  const { scrollRef, navigate } = useConversationScroll();
  const [request, setRequest] = useAtom(revealRequestAtom);

  // After every drawing: the message may come later than the request.
  useLayoutEffect(() => {
    const region = scrollRef.current;
    const row = request && region && findElementByAttribute(region, "data-message-id", request.messageId);
    if (!row) return;
    setRequest(null);
    const topOf = ({ top }: DOMRect) => region.scrollTop + top - region.getBoundingClientRect().top;
    const matches = request.query ? matchesIn(row, request.query) : [];
    // In a long message it is the words that must be seen.
    function reach(corrections = 0): void {
      const top = Math.max(
        topOf(row!.getBoundingClientRect()) - TOP_OFFSET,
        matches[0] ? topOf(areaOfWords(matches[0])) - region!.clientHeight / 2 : 0,
      );
      // At once: on a long way older messages would be loaded, and move the goal.
      navigate(top, false);
      // What comes into view is laid out only then, and mostly has another height than it was taken for.
      if (corrections > 0) requestAnimationFrame(() => reach(corrections - 1));
    }
    reach(matches[0] && 3);
    region.scrollIntoView({ block: "nearest" });
    focusRow(row);
    markRevealed(row, matches);
  });
  return null;
}

/** Words far out of view have not been laid out, and so have no place of their own. */
function areaOfWords(words: Range): DOMRect {
  const place = words.getBoundingClientRect();
  return place.height > 0 ? place : words.startContainer.parentElement!.getBoundingClientRect();
}

/** The mark on the message says where the keys go on; a ring around it would only distract. */
const focusRow = (row: Element) =>
  focusMessage(row.querySelector("[data-message-role]") ?? (row as HTMLElement), { focusVisible: false });

/** For a dialog that has led to a message: until it is gone, nothing under it can take the keys. */
export function focusRevealedMessage(): boolean {
  const row = document.querySelector("[data-message-id][data-revealed]");
  if (row) focusRow(row);
  return row !== null;
}
