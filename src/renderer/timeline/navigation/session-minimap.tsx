import { memo, useEffect, useMemo, useState } from "react";
import { MessageLine, type ListedMessage } from "../one-line/message-line";
import { messagePreview } from "../one-line/message-preview";
import { floatingSurface } from "../../ui/floating";
import { useConversationScroll } from "../scroller/conversation";
import { groupNavigationRounds, shareBars, type NavigationRound, type Rounds } from "./rounds";

const MOST_BARS = 40;
const LABEL_LENGTH = 40;
/** By the distance from the bar under the pointer. */
const nearLooks = ["", "w-4 bg-(--minimap-bar-near)", "w-3.5 bg-(--minimap-bar-mid)"];
const plainLook = "w-2.5 bg-(--minimap-bar)";
const visibleLook = "minimap-visible-indicator w-4 bg-(--minimap-bar-active)";

interface SessionMinimapProps {
  /** The whole branch, also what is not loaded. Another list whenever other messages are shown. */
  items: readonly ListedMessage[];
  onJump(messageId: string): void;
}

/** A rail beside the messages, with a bar for each round. Who works with keys finds the same rounds in the search. */
export const SessionMinimap = memo(function SessionMinimap({ items, onJump }: SessionMinimapProps) {
  const grouped = useMemo(() => groupNavigationRounds(items), [items]);
  const [first, last] = useRoundsInView(grouped);
  const [hovered, setHovered] = useState<number>();
  const { rounds } = grouped;
  if (rounds.length < 2) return null;

  return (
    <nav
      aria-label="消息导航"
      className="pointer-events-none absolute inset-y-12 right-(--scrollbar-size) z-10 flex animate-appear flex-col justify-center"
      onPointerLeave={() => setHovered(undefined)}
    >
      {shareBars(rounds.length, MOST_BARS).map(({ from, to }, bar) => {
        const round = rounds[from]!;
        const restingLook = from <= last && to > first ? visibleLook : plainLook;
        const look = hovered === undefined ? restingLook : (nearLooks[Math.abs(bar - hovered)] ?? plainLook);
        return (
          <div key={bar} className="relative flex h-3 min-h-0">
            <button
              type="button"
              tabIndex={-1}
              aria-label={`跳转到第 ${from + 1} 轮：${messagePreview(round.anchor).slice(0, LABEL_LENGTH)}`}
              onPointerEnter={() => setHovered(bar)}
              onClick={() => onJump(round.anchor.id)}
              className="pointer-events-auto flex w-5 items-center justify-end"
            >
              <span className={`h-0.75 rounded-full transition-all ${look}`} />
            </button>
            {bar === hovered && <RoundCard round={round} number={from + 1} />}
          </div>
        );
      })}
    </nav>
  );
});

function RoundCard({ round: { anchor, reply }, number }: { round: NavigationRound; number: number }) {
  return (
    <div className="absolute top-1/2 right-0.5 z-10 flex -translate-y-1/2 items-center gap-2">
      <div role="tooltip" className={`${floatingSurface} flex w-70 flex-col gap-1.5 p-2.5`}>
        <MessageLine message={anchor} />
        {reply && <MessageLine message={reply} />}
      </div>
      <span className="min-w-5 rounded-full bg-(--minimap-pill-bg) px-1.5 py-px text-center text-caption text-(--minimap-pill-fg) tabular-nums">
        {number}
      </span>
    </div>
  );
}

/** The first and the last. The browser tells when a message comes or goes, so scrolling and growing measure nothing. */
function useRoundsInView({ rounds, places }: Rounds): [number, number] {
  const { scrollRef } = useConversationScroll();
  const [first, setFirst] = useState(Infinity);
  const [last, setLast] = useState(Infinity);

  useEffect(() => {
    const region = scrollRef.current;
    if (!region) return;
    const inView = new Set<HTMLElement>();
    const observer = new IntersectionObserver(
      (changes) => {
        for (const { target, isIntersecting } of changes)
          inView[isIntersecting ? "add" : "delete"](target as HTMLElement);
        // The reply that is being written is not among the items yet.
        const visible = [...inView].map(({ dataset }) => places.get(dataset.messageId!) ?? rounds.length - 1);
        setFirst(Math.min(...visible));
        setLast(Math.max(...visible));
      },
      // The last line of the round before does not count.
      { root: region, rootMargin: "-32px 0px 0px" },
    );
    for (const row of region.querySelectorAll("[data-message-id]")) observer.observe(row);
    return () => observer.disconnect();
  }, [scrollRef, rounds, places]);
  return [first, last];
}
