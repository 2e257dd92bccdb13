/*
 * Lists the quotes of a question as chips in the order of their `ref` numbers. The tooltip holds
 * the first 200 characters of the passage, or the path if it has no text.
 */
import { quoteShortLabel, type ParsedQuote } from "@riziro/shared/quotes";
import { Quote } from "lucide-react";
import { Tooltip } from "../../ui/tooltip";

/** The passages that a question came with. */
export function QuoteChips({ quotes }: { quotes: readonly ParsedQuote[] }) {
  // Sorts a copy, as `quotes` is read-only. A missing `ref` counts as 0, so refs 2, none, 1 become
  // none, 1, 2. The index in the key separates two quotes from the same path.
  return (
    <ul aria-label="引用" className="flex max-w-full flex-wrap gap-1.5">
      {quotes
        .toSorted((a, b) => (a.ref ?? 0) - (b.ref ?? 0))
        .map(({ path, label, filename, text, ref }, index) => (
          <Tooltip key={`${path}:${index}`} text={text?.slice(0, 200) ?? path}>
            <li className="flex h-7 max-w-80 items-center gap-1.5 rounded-md border border-border px-2 text-caption text-muted-foreground">
              <Quote aria-hidden className="size-3.5 shrink-0" />
              {ref !== undefined && <span className="trimmed font-medium text-foreground tabular-nums">{ref}</span>}
              <span className="min-w-0 one-line">
                {label ?? filename}
                {ref !== undefined && text && `：${quoteShortLabel({ text })}`}
              </span>
            </li>
          </Tooltip>
        ))}
    </ul>
  );
}
