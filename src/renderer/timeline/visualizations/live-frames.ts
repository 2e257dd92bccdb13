/** Each frame is a page of its own, so only a few run at once: those that the reader has in front of them. */
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import { useEffect, useId, useSyncExternalStore, type RefObject } from "react";

export interface VisualizationCandidate {
  id: string;
  /** How far it is from what the reader sees. */
  distance: number;
  /** Its frame runs now. */
  live: boolean;
  focused: boolean;
}

/** A frame that runs gives way only to one that is clearly nearer: it would lose all that it does not remember. */
const LIVE_FRAME_BONUS = 400;
/** What is further away, or in a hidden tab, waits for those that are in sight. */
const NEAR = 1600;

export function chooseActiveVisualizations(
  candidates: readonly VisualizationCandidate[],
  limit: number = VISUALIZATION_LIMITS.maxActiveInstances,
): Set<string> {
  const most = Math.max(0, limit);
  const scoreOf = ({ distance, live }: VisualizationCandidate) => distance - (live ? LIVE_FRAME_BONUS : 0);
  const sorted = candidates.toSorted(
    (one, other) =>
      Number(other.focused) - Number(one.focused) ||
      Math.sign(scoreOf(one) - scoreOf(other)) ||
      one.id.localeCompare(other.id),
  );
  const near = sorted.filter(({ distance, focused }) => focused || distance <= NEAR);
  return new Set(
    [...near, ...sorted]
      .map(({ id }) => id)
      .filter((id, place, ids) => ids.indexOf(id) === place)
      .slice(0, most),
  );
}

interface Place {
  element: HTMLElement;
  isWanted: boolean;
}

const places = new Map<string, Place>();
const listeners = new Set<() => void>();
let live: ReadonlySet<string> = new Set();
let timer: ReturnType<typeof setTimeout> | undefined;

function distanceOf(element: HTMLElement): number {
  if (!element.checkVisibility()) return Number.MAX_SAFE_INTEGER;
  const { top, bottom } = element.getBoundingClientRect();
  const sight = element.closest(".riziro-scroll-region")?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight };
  const gap = Math.max(top - sight.bottom, sight.top - bottom);
  // None that is out of sight keeps running instead of one that is in it.
  return gap < 0 ? 0 : gap + LIVE_FRAME_BONUS;
}

function choose(): void {
  clearTimeout(timer);
  timer = undefined;
  const candidates = [...places].map(([id, { element, isWanted }]) => ({
    id,
    distance: distanceOf(element),
    live: live.has(id),
    focused: isWanted || element.contains(document.activeElement),
  }));
  const next = chooseActiveVisualizations(candidates);
  if (next.size === live.size && [...next].every((id) => live.has(id))) return;
  live = next;
  listeners.forEach((changed) => changed());
}

const chooseSoon = () => (timer ??= setTimeout(choose, 200));

function subscribe(changed: () => void): () => void {
  if (listeners.size === 0) document.addEventListener("scroll", chooseSoon, { capture: true, passive: true });
  listeners.add(changed);
  return () => {
    listeners.delete(changed);
    if (listeners.size === 0) document.removeEventListener("scroll", chooseSoon, { capture: true });
  };
}

/** Whether the frame in this element may run. `want` puts it before all others. */
export function useLiveFrame(element: RefObject<HTMLElement | null>, isFrame: boolean) {
  const id = useId();
  const isLive = useSyncExternalStore(subscribe, () => live.has(id));
  useEffect(() => {
    if (!isFrame) return;
    places.set(id, { element: element.current!, isWanted: false });
    choose();
    return () => {
      places.delete(id);
      chooseSoon();
    };
  }, [id, element, isFrame]);
  return {
    isLive,
    want() {
      for (const [each, place] of places) place.isWanted = each === id;
      choose();
    },
  };
}
