import { Suspense, type ReactNode } from "react";
import { useReadWhenWhole } from "./message/read-when-whole";

interface TimelinePlaceProps {
  /** Something is being written at its end. */
  isGrowing: boolean;
  children: ReactNode;
}

/**
 * Where a timeline stands. What it is made of is loaded with the first one that is shown, so that a window opens without
 * it; on a busy machine a reply can be whole before that.
 */
export function TimelinePlace({ isGrowing, children }: TimelinePlaceProps) {
  const place = useReadWhenWhole<HTMLDivElement>(isGrowing);
  return (
    <div ref={place} className="contents">
      <Suspense fallback={<div className="min-h-0 flex-1" />}>{children}</Suspense>
    </div>
  );
}
