/*
 * Draws a clickable outline of the headings found in a scrolling container and marks the one being
 * read. The array from `useDocumentHeadings` also feeds `useActiveHeading`, whose id picks the
 * highlighted entry and keeps that entry visible in the list. A click goes through `goTo` to
 * `scrollTo`, which moves the document's container and not the list.
 */
import { PanelLeftClose } from "lucide-react";
import { memo, useCallback, useEffect, useRef, type RefObject } from "react";
import { gently } from "../../lib/reduced-motion";
import { IconButton } from "../icon-button";
import { ScrollRegion } from "../scroll-region";
import type { DocumentHeading } from "./collect-headings";
import { useActiveHeading, useDocumentHeadings } from "./use-headings";

const STEP_PX = 12;
const EDGE_PX = 8;
const FAR_PX = 4_000;
const MOST_TRIES = 5;

interface DocumentTocProps {
  /** The element that scrolls the drawn document. */
  containerRef: RefObject<HTMLElement | null>;
  /** Another one whenever the document is another. */
  contentKey: string;
  enabled: boolean;
  /** Lets people put it away. */
  onOpenChange?(isOpen: boolean): void;
}

/** What a long document is about, beside it. It reads the headings from what is drawn, however that was made. */
export function DocumentToc({ containerRef, contentKey, enabled, onOpenChange }: DocumentTocProps) {
  const headings = useDocumentHeadings(containerRef, contentKey, enabled);
  const active = useActiveHeading(containerRef, headings);
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!active) return;
    // Ids can be made from heading text and hold characters that would break the selector, hence
    // the escape. "nearest" leaves the list still when the entry is already in view.
    list.current?.querySelector(`[data-toc-id="${CSS.escape(active)}"]`)?.scrollIntoView({ block: "nearest" });
  }, [active]);
  // One stable function lets `memo` on `Entry` work: when only the active heading changes, just
  // the entries whose `isActive` changes draw again.
  const goTo = useCallback(({ element }: DocumentHeading) => scrollTo(containerRef.current!, element), [containerRef]);
  // This comes after the hooks because React needs them to run in the same order on each render.
  if (!enabled) return null;

  // Indents count from the highest level present: with h2 and h3 only, `top` is 2, and an h3 gets
  // 1 * 12 + 8 = 20 px on the left. Starting at 6, the deepest level, gives an empty list a value
  // too.
  const top = headings.reduce((least, { level }) => Math.min(least, level), 6);
  return (
    <nav aria-label="文档目录" data-riziro-find-ignore className="flex h-full min-h-0 flex-col">
      <div className="flex h-10 shrink-0 items-center pr-1 pl-2 text-caption font-medium text-muted-foreground">
        <span className="flex-1">目录</span>
        {onOpenChange && (
          <IconButton size="small" label="收起目录" icon={<PanelLeftClose />} onClick={() => onOpenChange(false)} />
        )}
      </div>
      <ScrollRegion ref={list} className="min-h-0 flex-1 pb-4">
        {headings.map((heading) => (
          <Entry
            key={heading.id}
            heading={heading}
            indent={heading.level - top}
            isActive={heading.id === active}
            onChoose={goTo}
          />
        ))}
      </ScrollRegion>
    </nav>
  );
}

interface EntryProps {
  heading: DocumentHeading;
  indent: number;
  isActive: boolean;
  onChoose(heading: DocumentHeading): void;
}

const Entry = memo(function Entry({ heading, indent, isActive, onChoose }: EntryProps) {
  return (
    <button
      type="button"
      data-toc-id={heading.id}
      title={heading.text}
      aria-current={isActive || undefined}
      onClick={() => onChoose(heading)}
      style={{ paddingLeft: indent * STEP_PX + EDGE_PX }}
      className="block w-full truncate rounded-sm py-1 pr-2 text-left text-control text-muted-foreground transition-colors hover:bg-hover hover:text-foreground aria-[current=true]:bg-selected aria-[current=true]:text-foreground"
    >
      {heading.text}
    </button>
  );
});

function scrollTo(container: HTMLElement, element: HTMLElement): void {
  const distance = () => element.getBoundingClientRect().top - container.getBoundingClientRect().top - EDGE_PX;
  if (Math.abs(distance()) < FAR_PX) return container.scrollBy({ top: distance(), behavior: gently() });
  // On a long way the parts in between, and those around the goal, get their height only as they come into view.
  let tries = 0;
  // Each frame measures again, since a jump may have changed the heights above the goal. After
  // five jumps it ends, so a layout that never settles cannot hold the reader there.
  const approach = () => {
    container.scrollBy({ top: distance(), behavior: "instant" });
    if (++tries < MOST_TRIES) requestAnimationFrame(approach);
  };
  approach();
}
