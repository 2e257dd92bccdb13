/** Finds files while somebody types. A folder is read once, and again only when something in it has come or gone. */
import { stat } from "node:fs/promises";
import { basename, sep } from "node:path";
import { asText } from "@riziro/shared";
import { isWithin } from "@riziro/storage/files";
import type { ArgumentsOf } from "@riziro/shared/messages";
import { holdsSessionState, isSessionState, refuse, type Reach } from "../reach";
import { SKIPPED_FILES, SKIPPED_FOLDERS } from "../skipped-names";
import type { Watchers } from "../watching";
import { rankEntries, type Listing } from "./ranking";
import { listTree, treeEntry, type TreeEntry } from "./tree-listing";

export type WorkspaceFileSearch = ReturnType<typeof createWorkspaceFileSearch>;

/** For a folder whose changes nobody would report: as long as it takes to type a word. */
const UNWATCHED_LIFE_MS = 2000;
const KEPT_LISTINGS = 12;
const DEFAULT_LIMIT = 20;

export function createWorkspaceFileSearch(reach: Reach, watchers: Pick<Watchers, "follow" | "watchedSince">) {
  // Keyed by the root's real path, least recently used first. The promise is kept, so searches
  // that overlap share one reading.
  const kept = new Map<string, { readAt: number; entries: Promise<TreeEntry[]> }>();

  function treeOf(root: string, isSafe: (real: string) => boolean): Promise<TreeEntry[]> {
    watchers.follow([root]);
    const now = performance.now();
    let listing = kept.get(root);
    // Read again only if the listing is older than the watch and also over 2000 ms old. At 10000,
    // one read at 7000 stays if watched since 5000, but goes if watched since 9000, as 7000 is
    // below min(9000, 8000).
    if (!listing || listing.readAt < Math.min(watchers.watchedSince(root), now - UNWATCHED_LIFE_MS)) {
      // Only the first step of a path is tested: a session's own log at the top is left out, a
      // file of that name deeper down stays.
      const entries = listTree(root, isSafe).then((all) =>
        holdsSessionState(root) ? all.filter(({ path }) => !isSessionState(path.split(sep)[0]!)) : all,
      );
      listing = { readAt: now, entries };
    }
    // Setting it anew moves the root to the end of the map, so the first key is the one longest
    // unused.
    kept.delete(root);
    kept.set(root, listing);
    if (kept.size > KEPT_LISTINGS) kept.delete(kept.keys().next().value!);
    return listing.entries;
  }

  async function search(...request: ArgumentsOf<"agent:search-workspace-files">) {
    const [rootPath, query, limit, workspacePaths, sessionPaths] = request;
    const { realInside, isSafe } = await reach.work();
    // A root out of reach fails the whole request, while listingsOf merely leaves such a path out.
    const root = (await realInside(rootPath)) ?? refuse(rootPath);

    async function listingsOf(path: unknown): Promise<Listing[]> {
      const real = await realInside(path);
      const found = real && (await stat(real).catch(() => undefined));
      if (!real || !found) return [];
      const name = basename(real);
      if ((found.isDirectory() ? SKIPPED_FOLDERS : SKIPPED_FILES).has(name)) return [];
      // Only the name is replaced; the path keeps the real one, so the answer still leads to the
      // folder.
      const entry = treeEntry(name === "workspace-files" ? "工作文件" : name, name, found.isDirectory());
      // For /a/notes the prefix is /a/, which with the path notes gives the full path again.
      const itself = { prefix: real.slice(0, -name.length), entries: [entry] };
      return found.isDirectory() ? [itself, { prefix: real + sep, entries: await treeOf(real, isSafe) }] : [itself];
    }
    const ofAll = async (paths: unknown) =>
      (await Promise.all([...new Set(Array.isArray(paths) ? paths : [])].map(listingsOf))).flat();

    const [entries, session, workspace] = await Promise.all([
      treeOf(root, isSafe),
      ofAll(sessionPaths),
      ofAll(workspacePaths),
    ]);
    return rankEntries(
      { session: [{ prefix: "", entries }, ...session], workspace },
      asText(query),
      Number.isInteger(limit) && limit! > 0 ? limit! : DEFAULT_LIMIT,
    );
  }

  return {
    search,
    /** Something has come or gone at this real path. */
    forget(path: string): void {
      // Roots can lie within each other, so each one that holds the path is dropped.
      for (const root of kept.keys()) if (isWithin(root, path)) kept.delete(root);
    },
  };
}
