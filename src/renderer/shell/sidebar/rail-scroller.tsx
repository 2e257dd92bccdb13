/*
 * Wraps its children in a column that scrolls without a visible scrollbar and draws an arrow at
 * whichever end has more to show. An effect measures the region on mount, on scrolling and on a
 * change of size, and the result decides which arrows are drawn. A press on an arrow scrolls the
 * region, and the scroll events of that movement lead back to the same measurement.
 */
import { ChevronDown, ChevronUp } from "lucide-react";
import { useEffect, useRef, useState, type ReactNode } from "react";

/** In a low window, or with large type, its buttons scroll, and an arrow says that there are more. */
export function RailScroller({ children }: { children: ReactNode }) {
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [hidden, setHidden] = useState({ above: false, below: false });
  useEffect(() => {
    const region = scroller.current!;
    function look(): void {
      const { scrollTop, scrollHeight, clientHeight } = region;
      // One pixel of slack absorbs fractional positions: with 600 px of content, 200 in view and
      // 399.5 scrolled, the 0.5 left over counts as the end.
      const above = scrollTop > 1;
      const below = scrollHeight - clientHeight - scrollTop > 1;
      // Handing back the old object when both sides are unchanged lets React skip the render, for
      // this runs on each scroll event.
      setHidden((before) => (before.above === above && before.below === below ? before : { above, below }));
    }
    const sizes = new ResizeObserver(look);
    // Both are observed because buttons that come or go change the height of the content while the
    // region keeps its own.
    sizes.observe(region);
    sizes.observe(content.current!);
    region.addEventListener("scroll", look, { passive: true });
    return () => {
      sizes.disconnect();
      region.removeEventListener("scroll", look);
    };
  }, []);
  // Moves by four fifths of what is in view: at 200 px a press goes 160 px, and 40 px stay as a
  // landmark.
  const scroll = (direction: 1 | -1) =>
    scroller.current!.scrollBy({ top: direction * scroller.current!.clientHeight * 0.8, behavior: "smooth" });
  return (
    <div className="flex min-h-8 w-full flex-1 flex-col">
      {hidden.above && <MoreArrow icon={<ChevronUp />} onClick={() => scroll(-1)} />}
      <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto [scrollbar-width:none]">
        <div ref={content} className="flex flex-col items-center gap-1 pb-1 *:shrink-0">
          {children}
        </div>
      </div>
      {hidden.below && <MoreArrow icon={<ChevronDown />} onClick={() => scroll(1)} />}
    </div>
  );
}

/** Only for the pointer: the focus brings what it reaches into view by itself. */
function MoreArrow({ icon, onClick }: { icon: ReactNode; onClick(): void }) {
  return (
    <button
      type="button"
      aria-hidden
      tabIndex={-1}
      onClick={onClick}
      className="flex h-5 shrink-0 items-center justify-center text-muted-foreground hover:text-foreground *:size-4"
    >
      {icon}
    </button>
  );
}
