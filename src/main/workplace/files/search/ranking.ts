/** Which entries answer what was typed, in which order, and how the two lists share the room. */
import type { WorkspaceFileEntry, WorkspaceFileSearchResult } from "@riziro/shared/messages";
import { comparableText } from "@riziro/shared/text-search";
import type { TreeEntry } from "./tree-listing";

/** `prefix` stands before each path in the answer. */
export interface Listing {
  prefix: string;
  entries: readonly TreeEntry[];
}

interface Match {
  prefix: string;
  entry: TreeEntry;
  rank: number;
}

const BROWSED_PER_LIST = 2000;
const BROWSED_IN_ALL = 3000;
/** Longer than any path, so that length only decides among equals. */
const STEP = 2 ** 16;

const comparable = (text: string): string => comparableText(text).text;

/**
 * Each search starts after the letter found before, so a doubled letter needs two places in the
 * name. A missing letter makes indexOf give -1, and from becomes 0.
 */
function appearsInOrder(letters: readonly string[], name: string): boolean {
  let from = 0;
  for (const letter of letters) {
    from = name.indexOf(letter, from) + 1;
    if (from === 0) return false;
  }
  return true;
}

interface Question {
  /** Names that begin so come first. */
  beginning: string;
  isMeant(entry: TreeEntry): boolean;
}

function asTyped(query: string): Question {
  const letters = [...query];
  return {
    beginning: query,
    isMeant: ({ soughtName, soughtPath }) => soughtPath.includes(query) || appearsInOrder(letters, soughtName),
  };
}

/** "main/log-file" also means a file that lies some folders deeper. */
function inPieces(typed: string): Question {
  const pieces = typed
    .split(/[\s/\\]+/)
    .map(comparable)
    .filter(Boolean);
  return {
    beginning: pieces.at(-1) ?? "",
    // Fewer than two pieces match nothing. Without that check a query of blanks would match
    // everything, since every is true for an empty list.
    isMeant: ({ soughtPath }) => pieces.length > 1 && pieces.every((piece) => soughtPath.includes(piece)),
  };
}

function matchesIn(listings: readonly Listing[], { beginning, isMeant }: Question): Match[] {
  const matches: Match[] = [];
  for (const { prefix, entries } of listings) {
    for (const entry of entries) {
      const { soughtName, isDirectory, path } = entry;
      if (!isMeant(entry)) continue;
      // Lower is better: folders that begin so are group 0, such files 1, other folders 2, other
      // files 3. For main, the file src/Main.ts gets 1 * 65536 + 11 = 65547 and the folder domain
      // 2 * 65536 + 6 = 131078.
      const group = (soughtName.startsWith(beginning) ? 0 : 2) + (isDirectory ? 0 : 1);
      matches.push({ prefix, entry, rank: group * STEP + prefix.length + path.length });
    }
  }
  return matches;
}

/** Numbers sort many times faster than records, so they first tell which records can be among the best. */
function best(matches: Match[], count: number, source: WorkspaceFileEntry["source"]): WorkspaceFileEntry[] {
  // With fewer matches than count, or a count of 0, the index misses and Infinity lets all
  // through. Ties at the worst rank can let too many through, hence the sort and slice.
  const worstRank = new Uint32Array(matches.map(({ rank }) => rank)).sort()[count - 1] ?? Infinity;
  return matches
    .filter(({ rank }) => rank <= worstRank)
    .sort((a, b) => a.rank - b.rank || (a.entry.soughtName < b.entry.soughtName ? -1 : 1))
    .slice(0, count)
    .map(({ prefix, entry: { name, path, isDirectory } }) => ({
      name,
      path: prefix + path,
      type: isDirectory ? "dir" : "file",
      source,
    }));
}

function sharesOf(inSession: number, inWorkspace: number, limit: number): [session: number, workspace: number] {
  const all = inSession + inWorkspace;
  if (all <= limit) return [inSession, inWorkspace];
  // A list with matches gets at least one place, so the sum can pass the limit by one. With limit
  // 20, 1 and 99 matches give 1 and 19, but 99 and 1 give 20 and 1.
  const session = Math.max(Math.min(1, inSession), Math.round((limit * inSession) / all));
  return [session, Math.max(Math.min(1, inWorkspace), limit - session)];
}

export function rankEntries(
  lists: Record<WorkspaceFileEntry["source"], readonly Listing[]>,
  typed: string,
  limit: number,
): WorkspaceFileSearchResult {
  const query = comparable(typed);
  const matchesOf = (question: Question) =>
    [matchesIn(lists.session, question), matchesIn(lists.workspace, question)] as const;
  // Text that was typed but compares as empty must not pass for an empty query, which is contained
  // in every path.
  const exact = matchesOf(typed && !query ? inPieces(typed) : asTyped(query));
  // Pieces are tried only if neither list has an exact match, so one match in the session keeps
  // looser ones out of the workspace list too.
  const [inSession, inWorkspace] = exact.some(({ length }) => length > 0) ? exact : matchesOf(inPieces(typed));
  const browsed = Math.max(limit, BROWSED_PER_LIST);
  const shares = typed ? sharesOf(inSession.length, inWorkspace.length, limit) : ([browsed, browsed] as const);
  const sessionEntries = best(inSession, shares[0], "session");
  const workspaceEntries = best(inWorkspace, shares[1], "workspace");
  return {
    entries: [...sessionEntries, ...workspaceEntries].slice(0, BROWSED_IN_ALL),
    total: inSession.length + inWorkspace.length,
    sessionEntries,
    workspaceEntries,
  };
}
