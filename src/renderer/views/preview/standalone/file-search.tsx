/*
 * Puts `riziroFile` on the global object, through which the browser around the page starts,
 * continues and ends a search. A view below may offer its own finder through `PreviewFinderPlace`;
 * until one does, the drawn content is searched. A new search waits until the content can be
 * counted, and later steps reuse that count.
 */
import { useEffect, useEffectEvent, useMemo, useState, type ReactNode } from "react";
import { BUSY, drawnContent } from "../find/drawn-content";
import { useSelectAll } from "../find/select-all";
import { finderIn } from "../find/view-text";
import { PreviewFinderPlace, type PreviewFinder } from "../preview-view";

/** As the find bar of the browser asks it. */
interface Question {
  query: string;
  matchCase: boolean;
  /** Go on from where the last search stood. */
  next: boolean;
  forward: boolean;
}

interface Found {
  matches: number;
  /** From 0; -1 when there is none. */
  at: number;
}

const LOOK_EVERY_MS = 100;

/** The find bar stands in the browser around this page, which asks `riziroFile` for what the file holds. */
export function FileSearch({ children }: { children: ReactNode }) {
  const [offered, setOffered] = useState<PreviewFinder | null>(null);
  const [content, setContent] = useState<HTMLDivElement | null>(null);
  // Made once for each content element, so the finder keeps what it knows between renders.
  const drawn = useMemo(() => content && finderIn(drawnContent(content)), [content]);
  useSelectAll(content, offered ?? drawn, true);
  // Reads the finder of the latest render, so the effect below need not run again, and lose its
  // count, when a view offers another. `drawn` is there by then, as the callers exist only once
  // `content` does.
  const finder = useEffectEvent(() => offered ?? drawn!);

  useEffect(() => {
    if (!content) return;
    const place = content;
    let latest: Question | undefined;
    let matches = 0;

    async function find(question: Question): Promise<Found> {
      latest = question;
      const { query, matchCase, next, forward } = question;
      if (!next) {
        const options = { caseSensitive: matchCase, wholeWord: false, regex: false };
        let count: number | undefined;
        // Questions are compared by identity, so asking the same words again also ends the older
        // wait, as does `endFind`.
        while (latest === question && count === undefined) {
          // While nothing is drawn or something in it is still busy, a count would be too low; it
          // looks again after `LOOK_EVERY_MS`.
          if (place.childElementCount > 0 && !place.querySelector(BUSY)) count = await finder().find(query, options);
          if (count === undefined) await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS));
        }
        matches = count ?? 0;
      }
      // A new search steps to "next" even when `forward` is false, because the first step leads to
      // where the reader is. Only a continued search goes back.
      return { matches, at: (await finder().step(next && !forward ? "previous" : "next")) ?? -1 };
    }
    function endFind(): void {
      latest = undefined;
      finder().clear();
    }
    Object.assign(globalThis, { riziroFile: { find, endFind } });
  }, [content]);

  return (
    <PreviewFinderPlace value={setOffered}>
      <div ref={setContent} className="h-full">
        {children}
      </div>
    </PreviewFinderPlace>
  );
}
