/** What is known of the files of one root. Each look stores what is new, and tells what differs from the last one. */
import { closeSync, constants, fstatSync, lstatSync, openSync, readFileSync, type Stats } from "node:fs";
import { join } from "node:path";
import { errorCode } from "../files";
import { pathInside } from "./layout";
import type { ManifestRoot, ShadowManifestEntry } from "./manifest";
import { blobIdOf, EMPTY_TREE, type ObjectStore, type TreeDelta } from "./object-store";
import { MOVED_IN, NOT_REACHED } from "./records";
import type { CapturedRoot, FileVersion, SeenChange, ShadowCaptureRoot, StoredVersion } from "./records";
import { isAbsence, isIgnoredName, skipReasonOf, walkShadowRoot, type ShadowWalk, type ShadowWalkLimits } from "./walk";

export type RootWatch = ReturnType<typeof watchRoot>;

export interface RootWatchOptions {
  store: Pick<ObjectStore, "addBlob">;
  limits: ShadowWalkLimits;
  excludedPaths: readonly string[];
  remembered: ManifestRoot | undefined;
}

/** Clocks of disks are coarse, some by whole seconds. */
const tickOf = (time: number) => (time % 1000 === 0 ? 2000 : 20);
/**
 * An empty folder name stands for the root and covers everything. The added slash keeps "src2/a"
 * from counting as under "src".
 */
const isUnder = (folders: readonly string[], path: string) =>
  folders.some((folder) => folder === "" || path === folder || path.startsWith(`${folder}/`));

/**
 * A remembered file map is taken over and changed in place, not copied. Until the first full look
 * is done `last` is undefined: differences then update the map and wait for a commit, but are not
 * reported as changes.
 */
export function watchRoot(root: ShadowCaptureRoot, { store, limits, excludedPaths, remembered }: RootWatchOptions) {
  const { rootId, rootPath } = root;
  const excluded = new Set(excludedPaths.flatMap((path) => pathInside(rootPath, path) || []));
  const files = remembered?.files ?? new Map<string, ShadowManifestEntry>();
  let treeSha = remembered?.treeSha ?? EMPTY_TREE;
  const uncommitted = new Map<string, StoredVersion | null>();
  let last: (ShadowWalk & { at: number }) | undefined;
  /** In places that the walk does not reach, only a look at the very path tells that nothing is there. */
  const knownAbsent = new Set<string>();

  // An entry that entryOf stored with a ctimeMs of 0 does not match a real change time, so the
  // next look reads that file again.
  function isUnchanged(path: string, stats: Stats): boolean {
    const entry = files.get(path);
    if (!entry || entry.ctimeMs !== stats.ctimeMs || entry.mtimeMs !== stats.mtimeMs) return false;
    return entry.size === stats.size && entry.ino === stats.ino && entry.mode === (stats.mode & 0o777);
  }

  async function entryOf(path: string, found: Stats): Promise<ShadowManifestEntry | undefined> {
    const content = readContent(join(rootPath, path), found, limits);
    if (!content) return undefined;
    const { size, mtimeMs, ctimeMs, ino, mode } = content.stats;
    const identity = { size, mtimeMs, ctimeMs, ino, mode: mode & 0o777 };
    if (!content.bytes) return { ...identity, skipped: content.skipped };
    const sha = blobIdOf(content.bytes);
    if (sha !== storedOf(files.get(path))?.sha) await store.addBlob(content.bytes);
    // Another write within the same tick would leave no trace, so a file this fresh is read once more.
    return { ...identity, sha, ...(Math.abs(content.readAt - ctimeMs) < tickOf(ctimeMs) && { ctimeMs: 0 }) };
  }

  // Tells what stood at a path that has no entry yet. Null means there was nothing; a skipped
  // version means that something may have been there whose content is not known.
  function originOf(path: string, { birthtimeMs, mtimeMs, ino }: Stats, goneInodes: ReadonlySet<number>): FileVersion {
    if (!last) return null;
    if (!knownAbsent.has(path) && (isUnder(last.blind, path) || isUnder(last.leftOut, path))) {
      return { skipped: NOT_REACHED };
    }
    // It may be the only copy of something that lay elsewhere.
    const madeAt = birthtimeMs || mtimeMs;
    // With the last look at 51500, a file made at 50000 has a tick of 2000 and still counts as
    // new, since 50000 is not below 49500. One made at 50123 has a tick of 20 and counts as older.
    // An older file whose inode belonged to a path now gone was merely renamed within the root.
    const isOlder = madeAt < last.at - tickOf(madeAt);
    return isOlder && !goneInodes.has(ino) ? { skipped: MOVED_IN } : null;
  }

  // Finds the outermost folder that the last walk did not meet. For "a/b/c/d.txt" with only "a"
  // known it is "a/b".
  function newFolderAround(path: string): { newFolder?: string } {
    for (let end = path.indexOf("/"); end !== -1; end = path.indexOf("/", end + 1)) {
      if (!last?.folders.has(path.slice(0, end))) return { newFolder: path.slice(0, end) };
    }
    return {};
  }

  async function takeIn(differing: readonly [string, Stats][], gone: readonly string[]): Promise<SeenChange[]> {
    const changes: SeenChange[] = [];
    // Collected before the loop, which deletes these entries. Each path in `gone` must therefore
    // still have an entry when this is called.
    const goneInodes = new Set(gone.map((path) => files.get(path)!.ino));
    for (const [path, stats] of [...gone.map((path) => [path] as const), ...differing]) {
      const known = files.get(path);
      const entry = stats && (await entryOf(path, stats));
      if (entry) files.set(path, entry);
      else files.delete(path);
      // A file that was only touched gets its new times in the map but yields no change. One that
      // appeared and vanished before it could be read ends here too.
      if (isSameContent(known, entry)) continue;
      uncommitted.set(path, storedOf(entry));
      // Against a manifest of another day everything may differ, and nobody asks.
      if (!last) continue;
      const before = known || !stats ? versionOf(known) : originOf(path, stats, goneInodes);
      const isAged = stats && stats.mtimeMs < last.at - tickOf(stats.mtimeMs);
      const when = stats && { changedAt: stats.ctimeMs, ...(isAged && { isAged }), ...newFolderAround(path) };
      changes.push({ rootId, path, before, after: versionOf(entry), ...when });
    }
    return changes;
  }

  return {
    root,
    /** Whether what happens at this path is captured. */
    covers: (path: string) =>
      !path.split("/").some(isIgnoredName) && !isUnder([...excluded, ...(last?.leftOut ?? [])], path),

    async lookEverywhere(): Promise<SeenChange[]> {
      const at = Date.now();
      const seen: string[] = [];
      const differing: [string, Stats][] = [];
      const walk = walkShadowRoot(rootPath, { limits, excluded }, (path, stats) => {
        seen.push(path);
        if (!isUnchanged(path, stats)) differing.push([path, stats]);
      });
      const newCount = differing.filter(([path]) => !files.has(path)).length;
      // Known files seen are all seen minus the new ones. With 8 entries, 9 seen and 2 new, 7 is
      // below 8, so something is missing and the set is built; with 10 seen nothing is missing and
      // the comparison is spared.
      const present = seen.length - newCount < files.size ? new Set(seen) : undefined;
      // What was not looked at is not gone.
      const unseen = [...walk.blind, ...walk.leftOut];
      const gone = present ? [...files.keys()].filter((path) => !present.has(path) && !isUnder(unseen, path)) : [];
      const changes = await takeIn(differing, gone);
      // Set only after takeIn, which judges origins and new folders against the walk before. `at`
      // was taken before the walk began, so a file made during it does not pass for an older one.
      last = { ...walk, at };
      knownAbsent.clear();
      return changes;
    },

    /** The path has no link on its way. */
    async lookAt(path: string): Promise<SeenChange[]> {
      let stats: Stats | undefined;
      try {
        stats = lstatSync(join(rootPath, path));
      } catch (error) {
        if (!isAbsence(error)) return [];
      }
      if (stats && !stats.isDirectory()) return takeIn(isUnchanged(path, stats) ? [] : [[path, stats]], []);
      // A folder at this path counts as absence too, and a file remembered there is reported as
      // gone. If a file appears here later, originOf can say that nothing was there before.
      knownAbsent.add(path);
      return takeIn([], files.has(path) ? [path] : []);
    },

    delta: (): TreeDelta => ({ rootId, treeSha, files: uncommitted }),
    // `tree` must hold everything that delta handed out, because the waiting changes are the same
    // map and are emptied here. Afterwards toRemember gives a manifest again.
    committedAs(tree: string): CapturedRoot {
      treeSha = tree;
      uncommitted.clear();
      const skipped: [string, string][] = [];
      files.forEach((entry, path) => "skipped" in entry && skipped.push([path, entry.skipped]));
      const failures = skipped.filter(([, reason]) => reason.startsWith("unreadable")).map(([path]) => path);
      const isCut = !!last?.blind.length || skipped.some(([, reason]) => reason === "file-too-large");
      const counts = { fileCount: files.size - skipped.length, skippedCount: skipped.length };
      return { ...root, ...counts, treeSha, failures: failures.slice(0, 20), partial: isCut || failures.length > 0 };
    },
    /** Undefined while the files differ from the tree. */
    toRemember: (): ManifestRoot | undefined => (uncommitted.size === 0 ? { rootPath, treeSha, files } : undefined),
  };
}

/** Content and identity come from one open file, which is neither a link nor a pipe. Undefined when it is gone. */
export function readContent(path: string, found: Stats, limits: ShadowWalkLimits) {
  const skipped = skipReasonOf(found, limits);
  if (skipped) return { stats: found, skipped };
  let file: number | undefined;
  try {
    // The path may have been replaced since it was examined. O_NOFOLLOW refuses a link in its last
    // part, O_NONBLOCK keeps a pipe from holding up the open, and the skip test is repeated on the
    // opened file.
    file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const readAt = Date.now();
    const stats = fstatSync(file);
    const skipped = skipReasonOf(stats, limits);
    return skipped ? { stats, skipped } : { stats, readAt, bytes: readFileSync(file) };
  } catch (error) {
    // The prefix "unreadable" is what committedAs looks for when it gathers failures.
    return isAbsence(error) ? undefined : { stats: found, skipped: `unreadable: ${errorCode(error)}` };
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

const storedOf = (entry: ShadowManifestEntry | undefined): StoredVersion | null =>
  entry && "sha" in entry ? { sha: entry.sha, mode: entry.mode } : null;

const versionOf = (entry: ShadowManifestEntry | undefined): FileVersion =>
  entry && "skipped" in entry ? { skipped: entry.skipped } : storedOf(entry);

/**
 * Times do not count for stored content, but a changed mode does. Skipped files have no hash, so
 * size and modification time stand in for it; a change between stored and skipped is always a
 * difference.
 */
function isSameContent(one: ShadowManifestEntry | undefined, other: ShadowManifestEntry | undefined): boolean {
  if (!one || !other) return one === other;
  if ("sha" in one && "sha" in other) return one.sha === other.sha && one.mode === other.mode;
  return "skipped" in one && "skipped" in other && one.size === other.size && one.mtimeMs === other.mtimeMs;
}
