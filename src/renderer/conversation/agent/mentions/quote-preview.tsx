/*
 * Gives the listeners and the panel that show a quote's full text while the pointer rests on its
 * chip. A pointer event is traced to its chip, the quote is looked up in the draft, and the hover
 * panel opens beside the chip after a delay.
 */
import { quotesInDraft, quoteSourceLabel, type Quote } from "@riziro/shared/quotes";
import { useStore } from "jotai";
import { useState, type PointerEvent } from "react";
import { Markdown } from "../../../timeline";
import { useHoverPanel } from "../../../ui/hover-panel";
import type { DraftAtom } from "../../composer/draft";

/** Shows the passage of the quote that the pointer rests on. The chips are the editor's: listen around it. */
export function useQuotePreview(draft: DraftAtom) {
  const store = useStore();
  const [quote, setQuote] = useState<Quote>();
  const { hover, panel } = useHoverPanel(
    { label: "引用的原文", side: "top", openDelayMs: 750 },
    quote && (
      <>
        <p className="shrink-0 one-line px-3 pt-3 pb-2 text-caption text-muted-foreground">
          引用 {quote.ref} · {quoteSourceLabel(quote)}
        </p>
        <div className="riziro-thinking min-h-0 overflow-y-auto px-3 pb-3">
          <Markdown>{quote.text}</Markdown>
        </div>
      </>
    ),
  );
  // The remove button lies outside the preview, so it counts as no chip.
  const chipAt = ({ target }: PointerEvent) =>
    (target as Element).closest("[data-chip-remove]")
      ? null
      : (target as Element).closest<HTMLElement>("[data-quote-n]");

  function onPointerOver(event: PointerEvent): void {
    const chip = chipAt(event);
    if (!chip) return;
    // Chips count from 1 and the array from 0: chip 3 reads index 2.
    setQuote(quotesInDraft(store.get(draft))[Number(chip.dataset.quoteN) - 1]);
    // The chip may leave the document during the delay, and would then have no place to open
    // beside.
    hover.enter(() => (chip.isConnected ? chip.getBoundingClientRect() : undefined), event);
  }
  const onPointerOut = (event: PointerEvent) => void (chipAt(event) && hover.leave());
  return { panel, listeners: { onPointerOver, onPointerOut, onDragStart: hover.dismiss } };
}
