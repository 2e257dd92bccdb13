import type { ParsedQuote } from "@riziro/shared/quotes";
import { Quote } from "lucide-react";
import { Tooltip } from "../../ui/tooltip";

/** The passages that a question came with. */
export function QuoteChips({ quotes }: { quotes: readonly ParsedQuote[] }) {
  return (
    <ul aria-label="引用" className="flex max-w-full flex-wrap gap-1.5">
      {quotes.map(({ path, label, filename, text }, index) => (
        <Tooltip key={`${path}:${index}`} text={text?.slice(0, 200) ?? path}>
          <li className="flex h-7 max-w-60 items-center gap-1.5 rounded-md border border-border px-2 text-caption text-muted-foreground">
            <Quote aria-hidden className="size-3.5 shrink-0" />
            <span className="min-w-0 one-line">{label ?? filename}</span>
          </li>
        </Tooltip>
      ))}
    </ul>
  );
}
