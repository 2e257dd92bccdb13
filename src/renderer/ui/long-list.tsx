/*
 * Draws the first 20 items and adds 20 more whenever a thin marker behind the last drawn row comes
 * near the visible part, until the marker is no longer needed.
 */
import { useEffect, useRef, useState, type ReactNode } from "react";

interface LongListProps<Item> {
  label: string;
  className: string;
  items: readonly Item[];
  rowOf(item: Item): ReactNode;
}

const ROWS_AT_ONCE = 20;

/** A list that is drawn as far as somebody has scrolled. */
export function LongList<Item>({ label, className, items, rowOf }: LongListProps<Item>) {
  const [count, setCount] = useState(ROWS_AT_ONCE);
  const end = useRef<HTMLLIElement>(null);
  const isWhole = count >= items.length;
  // A new observer for each count reports at once where the marker is, so rows are added until it
  // lies far enough away.
  useEffect(() => {
    if (isWhole) return;
    const sight = new IntersectionObserver(
      (entries) => entries.at(-1)!.isIntersecting && setCount(count + ROWS_AT_ONCE),
      { scrollMargin: "100%" },
    );
    sight.observe(end.current!);
    return () => sight.disconnect();
  }, [count, isWhole]);
  return (
    <ul aria-label={label} className={className}>
      {items.slice(0, count).map(rowOf)}
      {!isWhole && <li ref={end} aria-hidden className="h-px" />}
    </ul>
  );
}
