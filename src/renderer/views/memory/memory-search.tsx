import { createWordFinder } from "@riziro/shared/text-search";
import { FileText } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { splitAtMatches } from "../../lib/split-at-matches";
import { useHostData } from "../../lib/use-host-data";
import { MarkedText } from "../../ui/marked-text";
import { StatusNotice } from "../../ui/status-notice";

interface FoundNote {
  path: string;
  /** The stretch of text in which the words stand. */
  excerpt: string;
}

interface MemorySearchResultsProps {
  query: string;
  search(query: string): Promise<FoundNote[]>;
  selected: string | undefined;
  onOpen(path: string): void;
}

const TYPING_PAUSE_MS = 150;
const CHARACTERS_BEFORE = 24;

/** Takes the place of the files while something is searched for. */
export function MemorySearchResults({ query, search, selected, onOpen }: MemorySearchResultsProps) {
  const [asked, setAsked] = useState(query);
  useEffect(() => {
    const pause = setTimeout(() => setAsked(query), TYPING_PAUSE_MS);
    return () => clearTimeout(pause);
  }, [query]);
  const load = useCallback(async () => ({ query: asked, notes: await search(asked) }), [asked, search]);
  const { value, failure, reload } = useHostData("搜索记忆", load);

  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  if (!value) return null;
  if (value.notes.length === 0) {
    return (
      <p role="status" className="px-2 py-1 text-control wrap-anywhere text-muted-foreground">
        没有找到“{value.query}”
      </p>
    );
  }
  return (
    <ul aria-label="搜索结果" className="flex flex-col gap-0.5">
      {value.notes.map(({ path, excerpt }) => (
        <li key={path}>
          <button
            type="button"
            aria-current={path === selected || undefined}
            onClick={() => onOpen(path)}
            className="flex w-full flex-col gap-0.5 rounded-sm px-2 py-1.5 text-start -outline-offset-2 hover:bg-hover aria-[current]:bg-selected"
          >
            <span className="flex max-w-full items-center gap-1.5 text-control">
              <FileText aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
              <span className="min-w-0 one-line">{path}</span>
            </span>
            <span className="line-clamp-2 text-caption wrap-anywhere text-muted-foreground">
              <MarkedText pieces={splitAtMatches(aroundMatch(excerpt, value.query), value.query)} />
            </span>
          </button>
        </li>
      ))}
    </ul>
  );
}

/** In one line, and with the match among what can be seen of it. */
function aroundMatch(excerpt: string, query: string): string {
  const line = excerpt.replace(/\s+/g, " ").trim();
  const [[place] = [0]] = createWordFinder(query)(line);
  return place > CHARACTERS_BEFORE ? `…${line.slice(place - CHARACTERS_BEFORE)}` : line;
}
