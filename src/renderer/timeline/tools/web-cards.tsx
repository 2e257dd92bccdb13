/*
 * Shows the output of two web tools as cards. Search output is parsed into a summary and a list of
 * hits, and falls back to plain text when the parser finds nothing usable. Fetched text is
 * rendered as Markdown inside a collapsible block.
 */
import { Globe } from "lucide-react";
import { useMemo } from "react";
import { ExternalLink } from "../../ui/external-link";
import { MessageMarkdown } from "../markdown/message-markdown";
import { OutputCollapse } from "./output-collapse";
import { cardPadding, PlainOutput } from "./plain-output";
import { parseWebSearchResults } from "./read-result";

export function WebSearchResultView({ result }: { result: string }) {
  // Parsing runs again when `result` changes, not on each render. A parsed result without items
  // still gets its card: the count reads 0 and the empty list is hidden by `empty:hidden`.
  const found = useMemo(() => parseWebSearchResults(result), [result]);
  if (!found) return <PlainOutput text={result} />;
  return (
    <div className={`${cardPadding} flex flex-col gap-2.5 text-control`}>
      {found.summary && <p className="wrap-anywhere">{found.summary}</p>}
      <p className="text-caption text-muted-foreground">{found.items.length} 条结果</p>
      <ol className="flex flex-col gap-2.5 empty:hidden">
        {found.items.map(({ title, url, snippet }, place) => (
          <li key={place} className="flex gap-2">
            <Globe aria-hidden className="mt-0.75 size-3.5 shrink-0 text-muted-foreground" />
            <div className="min-w-0 flex-1">
              <p className="-mx-1 truncate px-1 font-medium *:-outline-offset-1">
                <ExternalLink href={url}>{title || url}</ExternalLink>
              </p>
              {url && <p className="truncate font-mono text-caption text-muted-foreground">{url}</p>}
              {snippet && <p className="line-clamp-2 wrap-anywhere text-muted-foreground">{snippet}</p>}
            </div>
          </li>
        ))}
      </ol>
    </div>
  );
}

/**
 * The Markdown is made in a callback, so what gets rendered is the text that `OutputCollapse`
 * hands over.
 */
export function WebFetchResultView({ result }: { result: string }) {
  return (
    <div className={cardPadding}>
      <OutputCollapse
        content={result}
        threshold={5_000}
        previewLines={30}
        renderContent={(text) => <MessageMarkdown>{text}</MessageMarkdown>}
      />
    </div>
  );
}
