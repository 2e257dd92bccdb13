import { quotesInDraft, type Quote } from "@riziro/shared/quotes";
import { atom, useAtomValue } from "jotai";
import { useEffect, useMemo, useRef, useState } from "react";
import { agentDraftsAtom } from "../../state/agents";
import { findQuoteRange } from "./find-quote";
import "./quote-sources.css";

interface Marker {
  numbers: number[];
  left: number;
  top: number;
  bottom: number;
}

const settleMs = 150;
/** One highlight for the page, to which every open session adds its own ranges. */
const highlight = new Highlight();
CSS.highlights.set("quote-source", highlight);

/** Shows where the quotes of a session's draft come from. It stands among the messages, and so scrolls with them. */
export function QuoteSourceMarkers({ sessionId }: { sessionId: string }) {
  // As text, so that typing around the quotes changes nothing here.
  const written = useAtomValue(
    useMemo(() => atom((get) => JSON.stringify(quotesInDraft(get(agentDraftsAtom).get(sessionId) ?? ""))), [sessionId]),
  );
  const quotes = useMemo(() => JSON.parse(written) as Quote[], [written]);
  return quotes.length > 0 && <Markers quotes={quotes} />;
}

function Markers({ quotes }: { quotes: readonly Quote[] }) {
  const layer = useRef<HTMLDivElement>(null);
  const [markers, setMarkers] = useState<Marker[]>([]);

  useEffect(() => {
    const content = layer.current!.parentElement!;
    let ranges: Range[] = [];
    let wait: number | undefined;
    const clear = () => ranges.forEach((range) => highlight.delete(range));
    function mark(): void {
      wait = undefined;
      clear();
      const found = quotes.flatMap((quote) => {
        // A message that is not loaded has no marker: the same words elsewhere are not the quote's source.
        const row = content.querySelector(`[data-message-id="${CSS.escape(quote.messageId ?? "")}"]`);
        const range = row && findQuoteRange(row, quote.text);
        return range ? { range, number: quote.ref! } : [];
      });
      ranges = found.map(({ range }) => range);
      for (const range of ranges) highlight.add(range);
      setMarkers(markersOf(found, layer.current!.getBoundingClientRect()));
    }
    const sizes = new ResizeObserver(() => (wait ??= window.setTimeout(mark, settleMs)));
    sizes.observe(content);
    mark();
    return () => {
      sizes.disconnect();
      clearTimeout(wait);
      clear();
    };
  }, [quotes]);

  return (
    <div
      ref={layer}
      aria-hidden
      className="quote-source-markers pointer-events-none relative order-first -mb-4 select-none"
    >
      {markers.map(({ numbers, left, top, bottom }) => (
        <div
          key={numbers[0]}
          style={{ left, top, height: bottom - top }}
          className="quote-source-marker__bar absolute -ml-2 min-h-3.5 w-0.5 animate-appear rounded-full bg-warning"
        >
          <span className="quote-source-marker__num absolute right-full mr-1 text-caption font-medium whitespace-nowrap text-warning tabular-nums">
            {numbers.join("·")}
          </span>
        </div>
      ))}
    </div>
  );
}

/** Passages that begin in one line share a bar. */
function markersOf(found: readonly { range: Range; number: number }[], origin: DOMRect): Marker[] {
  const markers = new Map<string, Marker>();
  for (const { range, number } of found) {
    const box = range.getBoundingClientRect();
    if (box.height === 0) continue;
    const start = range.startContainer.parentElement!;
    // Beside the bubble or the whole text, where the bar covers neither a bullet nor a border.
    const block = start.closest(".riziro-question") ?? start.closest("[data-message-id]")!;
    const left = Math.round(block.getBoundingClientRect().left - origin.left);
    const [top, bottom] = [Math.round(box.top - origin.top), Math.round(box.bottom - origin.top)];
    const other = markers.get(`${left}:${top}`);
    const numbers = [...(other?.numbers ?? []), number];
    markers.set(`${left}:${top}`, { numbers, left, top, bottom: Math.max(bottom, other?.bottom ?? 0) });
  }
  return [...markers.values()];
}
