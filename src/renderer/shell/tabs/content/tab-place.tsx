/**
 * A tab's view is drawn into an element of its own, which goes where the tab is seen: the main surface, one side of a
 * pair, or the right surface beside the conversation. So files and terminals keep what they show when they move or are
 * hidden.
 */
import { useLayoutEffect, useRef } from "react";
import { focusHome } from "../../../state/keys";

interface Frame {
  element: HTMLElement;
  /** What has been scrolled in it, and how far: an element that is hidden or moved forgets that. */
  scrolled: Map<Element, { left: number; top: number }>;
}
const frames = new Map<string, Frame>();

/** Where the views wait whose tabs are not seen. They stay in the page: else a frame in them would load anew. */
const backstage = document.createElement("div");
backstage.hidden = true;
document.body.append(backstage);

/** As large as the window, but never seen: a deck without any size cannot be drawn. */
const darkroom = document.createElement("div");
darkroom.inert = true;
darkroom.className = "pointer-events-none invisible fixed inset-0 -z-10 overflow-hidden";
document.body.append(darkroom);

/** For a view that somebody waits for although its tab is not seen. */
export function giveRoom(tabId: string): void {
  const { element } = frameOf(tabId);
  if (element.parentElement === backstage) darkroom.moveBefore(element, null);
}

export const elementOf = (tabId: string): HTMLElement => frameOf(tabId).element;

function frameOf(tabId: string): Frame {
  const existing = frames.get(tabId);
  if (existing) return existing;
  const frame: Frame = { element: document.createElement("div"), scrolled: new Map() };
  frame.element.className = "h-full";
  frame.element.dataset.tabView = tabId;
  const remember = ({ target }: Event) => {
    if (!(target instanceof Element) || frame.element.parentElement === backstage) return;
    frame.scrolled.set(target, { left: target.scrollLeft, top: target.scrollTop });
  };
  frame.element.addEventListener("scroll", remember, { capture: true, passive: true });
  backstage.append(frame.element);
  frames.set(tabId, frame);
  return frame;
}

export function removeFrame(tabId: string): void {
  frames.get(tabId)?.element.remove();
  frames.delete(tabId);
}

/**
 * Shows a tab. When the tab moves to another surface its view goes along as it is: with its scroll position, what is
 * being written in it, and the focus.
 */
export function TabPlace({ tabId }: { tabId: string }) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { element, scrolled } = frameOf(tabId);
    place.current!.moveBefore(element, null);
    for (const [target, offset] of scrolled) {
      if (target.isConnected) target.scrollTo({ ...offset, behavior: "instant" });
      else scrolled.delete(target);
    }
    return () => {
      if (element.isConnected) backstage.moveBefore(element, null);
      // A page in a frame would keep the keys also where nobody sees it.
      queueMicrotask(() => {
        const focused = document.activeElement;
        if (focused instanceof HTMLIFrameElement && backstage.contains(focused)) focusHome();
      });
    };
  }, [tabId]);
  return <div ref={place} className="h-full" />;
}
