import { PanelLeftClose } from "lucide-react";
import { useEffect, useRef, type RefObject } from "react";
import { IconButton } from "../icon-button";
import { ScrollRegion } from "../scroll-region";
import type { DocumentHeading } from "./collect-headings";
import { useActiveHeading, useDocumentHeadings } from "./use-headings";

const STEP_PX = 12;
const EDGE_PX = 8;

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
    list.current?.querySelector(`[data-toc-id="${CSS.escape(active)}"]`)?.scrollIntoView({ block: "nearest" });
  }, [active]);
  if (!enabled) return null;

  const top = Math.min(...headings.map(({ level }) => level));
  function goTo({ element }: DocumentHeading): void {
    const container = containerRef.current!;
    const place = element.getBoundingClientRect().top - container.getBoundingClientRect().top + container.scrollTop;
    container.scrollTo({ top: Math.max(0, place - EDGE_PX), behavior: "smooth" });
  }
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
          <button
            key={heading.id}
            type="button"
            data-toc-id={heading.id}
            title={heading.text}
            aria-current={heading.id === active || undefined}
            onClick={() => goTo(heading)}
            style={{ paddingLeft: (heading.level - top) * STEP_PX + EDGE_PX }}
            className="block w-full truncate rounded-sm py-1 pr-2 text-left text-control text-muted-foreground transition-colors hover:bg-hover hover:text-foreground aria-[current=true]:bg-selected aria-[current=true]:text-foreground"
          >
            {heading.text}
          </button>
        ))}
      </ScrollRegion>
    </nav>
  );
}
