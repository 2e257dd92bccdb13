/** The stored messages of a Core's session. Each page is checked, and a long end is read in several that fit together. */
import { isRecord } from "@riziro/shared";
import type { SDKMessagePage } from "@riziro/shared/messages";
import type { Ask } from "./form";

interface Query {
  tail?: number;
  turns?: number;
  before?: number;
}
/**
 * The shared type leaves these two optional. Here they are needed to compare and join pages, and
 * `checkedPage` refuses a page without them.
 */
type CorePage = SDKMessagePage & Required<Pick<SDKMessagePage, "revision" | "issues">>;

const LARGEST_PAGE = 200;
const MOST_TURNS = 20;
/** An agent may write while it is read. */
const MOST_TRIES = 3;

/** `ask` throws when another Core has been selected meanwhile. */
export async function readMessagePage(ask: Ask, sessionId: string, given: unknown): Promise<SDKMessagePage> {
  // A wrong query throws here, before the Core is asked anything.
  const { tail, turns, before } = checkedQuery(given);

  // `count` is given when the size of the page can be foretold. With `turns` it cannot, as a turn
  // has no fixed number of messages.
  async function read(query: Query, count?: number): Promise<CorePage> {
    const page = await ask({ route: "messagePage", id: sessionId, query: { ...query } });
    return checkedPage(page, query.before, count);
  }

  // Goes from the newest page back to the oldest. For a tail of 500 out of 1000 the pages start at
  // 800, 600 and 500. With neither `tail` nor `turns` the floor stays 0, and everything before
  // `before` is read.
  async function readAll(): Promise<SDKMessagePage> {
    const chunks: CorePage[] = [];
    let floor = 0;
    for (;;) {
      // The next older page ends where the last one began, so no message is missing or there
      // twice.
      const end = chunks.at(-1)?.startIndex ?? before;
      // Later pages take what is left down to the floor, at most 200: from 600 to a floor of 500
      // that is 100.
      const count = Math.min(LARGEST_PAGE, chunks.length === 0 ? (tail ?? LARGEST_PAGE) : end! - floor);
      const page = await read({ tail: count, ...(end !== undefined && { before: end }) }, count);
      const [newest = page] = chunks;
      // Pages of different revisions may not fit together, so one that differs from the newest
      // ends this try.
      if (page.revision !== newest.revision || page.total !== newest.total)
        throw new Error("PAYLOAD_REVISION_CONFLICT");
      // The floor can be known only now, because the first answer tells where the end lies. A tail
      // longer than the log stops at 0.
      if (chunks.length === 0 && tail !== undefined) floor = Math.max(0, page.endIndex - tail);
      chunks.push(page);
      if (page.startIndex <= floor) return merged(chunks);
    }
  }

  // Turns come as one page, which has no second page to contradict it and so needs no new try.
  if (turns !== undefined) return read({ turns, ...(before !== undefined && { before }) });
  for (let tries = 1; ; tries++) {
    try {
      return await readAll();
    } catch (error) {
      // A new try drops the pages read so far and begins at the end again. Other errors go on at
      // once, and the third conflict does too.
      if (!(error as Error).message.includes("PAYLOAD_REVISION_CONFLICT") || tries === MOST_TRIES) throw error;
    }
  }
}

function merged(newestFirst: readonly CorePage[]): SDKMessagePage {
  const [newest] = newestFirst;
  // The pages were read newest first, but messages must stand oldest first. The copy leaves the
  // list given here as it was.
  const chunks = newestFirst.toReversed();
  const { startIndex, hasMore } = chunks[0]!;
  // End, total and revision come from the newest page, start and `hasMore` from the oldest. The
  // newest page's indexes are left out, since alone they would not cover all messages; they come
  // back joined if every page has them.
  const { messageIndexes: _, ...fields } = newest!;
  const hasIndexes = chunks.every(({ messageIndexes }) => messageIndexes);
  return {
    ...fields,
    startIndex,
    hasMore,
    messages: chunks.flatMap(({ messages }) => messages),
    issues: chunks.flatMap(({ issues }) => issues),
    ...(hasIndexes && { messageIndexes: chunks.flatMap(({ messageIndexes }) => messageIndexes!) }),
  };
}

const isCount = (value: unknown, least = 0): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least;

/**
 * An empty object is right and asks for everything, but no query at all is wrong. Unknown names
 * are refused rather than passed over, and `tail` and `turns` exclude each other. `before: 0` is
 * allowed and gives an empty page.
 */
function checkedQuery(given: unknown): Query {
  const query = isRecord(given) ? given : undefined;
  const { tail, turns, before, ...others } = query ?? {};
  const isRight =
    query &&
    Object.keys(others).length === 0 &&
    (tail === undefined || (isCount(tail, 1) && turns === undefined)) &&
    (turns === undefined || (isCount(turns, 1) && turns <= MOST_TURNS)) &&
    (before === undefined || isCount(before));
  if (!isRight) throw new Error("INVALID_PAYLOAD_REQUEST");
  return query;
}

/**
 * The bounds are worked out again rather than believed. With `before` 800, `count` 200 and a total
 * of 1000, the page must run from 600 to 800. Without `before` it must reach the total. `hasMore`
 * has to say exactly whether the start lies above 0.
 */
function checkedPage(value: unknown, before = Infinity, count?: number): CorePage {
  const page = (isRecord(value) ? value : {}) as Partial<CorePage>;
  const { messages, issues, revision, total, startIndex, endIndex, hasMore, messageIndexes } = page;
  const isRight =
    Array.isArray(messages) &&
    Array.isArray(issues) &&
    /^[\da-f]{64}$/.test(String(revision)) &&
    isCount(total) &&
    endIndex === Math.min(before, total) &&
    isCount(startIndex) &&
    (count === undefined ? startIndex <= endIndex : startIndex === Math.max(0, endIndex - count)) &&
    hasMore === startIndex > 0 &&
    (messageIndexes === undefined || areIndexesIn(messageIndexes, messages.length, startIndex, endIndex));
  if (!isRight) throw new Error("INVALID_PAYLOAD_PAGE");
  return page as CorePage;
}

/**
 * One index for each message, rising strictly from `start` and staying below `end`. Gaps are
 * allowed: from 970, the indexes 970 and 972 are right, but 970 twice is not.
 */
function areIndexesIn(indexes: unknown, length: number, start: number, end: number): boolean {
  return (
    Array.isArray(indexes) &&
    indexes.length === length &&
    indexes.every(
      (index: unknown, place) => isCount(index, place === 0 ? start : Number(indexes[place - 1]) + 1) && index < end,
    )
  );
}
