import { shortened } from "@riziro/shared";
import { useEffect, useRef, type RefObject } from "react";
import { sayAloud } from "../../lib/say-aloud";
import { spokenTextOf } from "../../lib/spoken-text";

/** The stored message takes the place of the one that was written, on a busy machine after seconds. */
const LOOK_EACH_MS = 200;
const MOST_LOOKS = 50;
/** Nobody can stop in what is read this way, nor go back. */
const MOST_READ = 400;

/** What has been read of a reply, which both it and its conversation report. */
const read = new WeakMap<Element, string>();

/**
 * Who listens hears a reply once, when it is whole. For the element of the reply; and for one around the conversation, as
 * a reply can be whole before it is first drawn.
 */
export function useReadWhenWhole<Place extends HTMLElement>(isWritten = false): RefObject<Place | null> {
  const element = useRef<Place>(null);
  useEffect(() => {
    if (!isWritten || !element.current) return;
    const conversation = element.current.closest("[role=feed]") ?? element.current;
    read.delete(element.current);
    const place = messagesIn(conversation).indexOf(element.current);
    return () => readWhenDrawn(conversation, place);
  }, [isWritten]);
  return element;
}

const messagesIn = (conversation: Element) => [...conversation.querySelectorAll("[data-message-role]")];

/** The place is -1 for the last one. */
function readWhenDrawn(conversation: Element, place: number, looks = 0): void {
  setTimeout(() => {
    if (!conversation.isConnected) return;
    const reply = messagesIn(conversation).at(place);
    const isWhole = reply?.matches("[data-message-role=assistant]:not([aria-busy=true])") && reply.checkVisibility();
    const written = isWhole && [...reply!.querySelectorAll(".riziro-reading")].at(-1);
    const text = written && !written.querySelector("[data-formula-comes]") ? spokenTextOf(written) : "";
    if (!text && looks < MOST_LOOKS) return readWhenDrawn(conversation, place, looks + 1);
    if (!text || read.get(reply!) === text) return;
    read.set(reply!, text);
    sayAloud(shortened(text, MOST_READ, `…… 回复共 ${text.length} 字，按 Page Up 从头阅读`));
  }, LOOK_EACH_MS);
}
