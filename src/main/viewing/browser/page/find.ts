/** Finds text in all frames of a page, and leads from one place to the next. */
import type { BrowserFindState } from "@riziro/shared/messages";
import { scriptText, valueOf, type PageFrame } from "./frames";
import type { LivePage } from "./live-page";

interface FindRequest {
  query: string;
  matchCase: boolean;
  /** Go on from where the last search stood. */
  next: boolean;
  forward: boolean;
}

interface Search {
  found: readonly { frame: PageFrame; matches: number }[];
  /** Among all matches, from 0. */
  at: number;
}

const searches = new WeakMap<LivePage, Search>();

export async function findInPage(
  page: LivePage,
  { query, matchCase, next, forward }: FindRequest,
): Promise<BrowserFindState> {
  const known = next ? searches.get(page) : undefined;
  const found = known?.found ?? (await search(page, query, matchCase));
  const matches = found.reduce((sum, each) => sum + each.matches, 0);
  const step = forward ? 1 : -1;
  const at = known ? (known.at + step + matches) % Math.max(matches, 1) : 0;
  searches.set(page, { found, at });
  let before = 0;
  for (const { frame, matches } of found) {
    const index = at - before;
    before += matches;
    // With -1 the other frames forget which match they have shown.
    await page
      .visit(frame)("showMatch", index >= 0 && index < matches ? index : -1)
      .catch(() => {});
  }
  return { query, matchCase, matches, activeMatchOrdinal: matches > 0 ? at + 1 : 0, searching: false };
}

/** Long documents are read to their end. */
const FILE_LIMIT_MS = 120_000;

const askFile = async (page: LivePage, expression: string): Promise<unknown> =>
  valueOf(
    await page
      .commands({ ms: FILE_LIMIT_MS })
      .send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true }),
  );

/** A page of ours around a file draws only what is in sight, and searches the whole text of the file itself. */
export async function findInFile(page: LivePage, request: FindRequest): Promise<BrowserFindState> {
  const { query, matchCase } = request;
  const { matches, at } = (await askFile(page, `riziroFile.find(${scriptText(request)})`)) as Record<string, number>;
  return { query, matchCase, matches: matches ?? 0, activeMatchOrdinal: (at ?? -1) + 1, searching: false };
}

export const endFindInFile = (page: LivePage) => askFile(page, "riziroFile.endFind()");

async function search(page: LivePage, query: string, matchCase: boolean): Promise<Search["found"]> {
  const inFrame = async (frame: PageFrame) => {
    const matches = await page
      .visit(frame)("find", { query, caseSensitive: matchCase })
      .catch(() => 0);
    return { frame, matches };
  };
  const found = await Promise.all((await page.frames()).map(inFrame));
  return found.filter(({ matches }) => matches > 0);
}

export async function endFind(page: LivePage): Promise<void> {
  const search = searches.get(page);
  searches.delete(page);
  await Promise.all(
    (search?.found ?? []).map(({ frame }) =>
      page
        .visit(frame)("endFind")
        .catch(() => {}),
    ),
  );
}
