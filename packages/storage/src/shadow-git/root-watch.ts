/** What is known of the files of one root. Each look stores what is new, and tells what differs from the last one. */
import { lstatSync, type Stats } from "node:fs";
import { join, posix } from "node:path";
import { isOnlyListed } from "@riziro/desktop/files";
import { errorCode, onDisk, isLink, modeOf, readLink } from "../files";
import type { Git } from "../git";
import { watchCheckouts } from "./checkouts";
import type { TreeDelta } from "./commit";
import { pathInside } from "./layout";
import { isSameContent, storedOf, versionOf, type ManifestRoot, type ShadowManifestEntry } from "./manifest";
import { blobIdOf, EMPTY_BLOB, type ObjectStore } from "./object-store";
import { isOpenBy, isOpenMark } from "./open-marks";
import { readContent } from "./read-content";
import { MOVED_IN, NOT_REACHED, ONLY_LISTED } from "./records";
import type { CapturedRoot, FileVersion, FolderChange, SeenChange, ShadowCaptureRoot, StoredVersion } from "./records";
import type { Scout } from "./scout";
import { EMPTY_TREE } from "./trees";
import { createBreather, isAbsence, isIgnoredName, isRepositoryName, skipReasonOf, walkShadowRoot } from "./walk";
import type { ShadowWalk, ShadowWalkLimits } from "./walk";

export type RootWatch = ReturnType<typeof watchRoot>;

interface RootWatchOptions {
  git: Git | undefined;
  store: Pick<ObjectStore, "addBlob" | "saveBlob" | "isOnDisk">;
  limits: ShadowWalkLimits;
  excludedPaths: readonly string[];
  remembered: ManifestRoot | undefined;
  scout: Scout | undefined;
}

/** Of a repository it counts only whether it is there. */
const REPOSITORY = { size: 0, mtimeMs: 0, ctimeMs: 0, ino: 0, mode: 0, skipped: "repository" };

/** A file that lies only in the cloud is looked at each time: a download changes nothing of it but its place. */
const onlyListed = ({ size, mtimeMs, ino, mode }: Stats): ShadowManifestEntry => ({
  size,
  mtimeMs,
  ino,
  mode: mode & 0o777,
  ctimeMs: 0,
  skipped: ONLY_LISTED,
});

/** What people write and save while they think. */
const LONGEST_PASSING = 1024 ** 2;
/** Of a file that is written all the time, the first ones and the latest. */
const MOST_PASSING = 20;

/** A version that a file had between two looks. */
interface PassingVersion extends StoredVersion {
  when: Required<Pick<SeenChange, "changedAt" | "writtenAt" | "size" | "seenAt">>;
}

/** Settings of MCP servers lie with their keys beside the files of a managed workspace, and so do copies of them. */
const SERVER_SETTINGS = /^mcp\.json/;

/** Clocks of disks are coarse, some by whole seconds. */
const tickOf = (time: number) => (time % 1000 === 0 ? 2000 : 20);
const isUnder = (folders: readonly string[], path: string) =>
  folders.some((folder) => folder === "" || path === folder || path.startsWith(`${folder}/`));

export function watchRoot(root: ShadowCaptureRoot, options: RootWatchOptions) {
  const { rootId, rootPath } = root;
  const { git, store, limits, excludedPaths, remembered, scout } = options;
  const excluded = new Set(excludedPaths.flatMap((path) => pathInside(rootPath, path) || []));
  const isExcluded = (path: string) =>
    excluded.has(path) ||
    (root.files && !root.files.includes(path)) ||
    (root.kind === "managed" && SERVER_SETTINGS.test(path));
  const files = remembered?.files ?? new Map<string, ShadowManifestEntry>();
  const marks = new Set([...files.keys()].filter(isOpenMark));
  let treeSha = remembered?.treeSha ?? EMPTY_TREE;
  let mostFileBytes = limits.maxFileBytes;
  /** What differs from the tree, and whether that has a file there. */
  let uncommitted = new Map<string, { now: StoredVersion | null; isInTree: boolean }>();
  let last: (ShadowWalk & { at: number }) | undefined;
  const haveGone = new Set<string>();
  /** In places that the walk does not reach, only a look at the very path tells that nothing is there. */
  const knownAbsent = new Set<string>();
  /** What was looked at by name, also before the first look everywhere has ended. */
  const named = new Set<string>();
  /** What was looked at by name since the last look everywhere has begun. */
  const namedMeanwhile = new Set<string>();
  /** Oldest first. */
  const passing = new Map<string, PassingVersion[]>();
  const replacedFiles = watchCheckouts(rootPath, git);
  let likelihoodByGit: Awaited<ReturnType<typeof replacedFiles>> = () => undefined;
  /** What the look everywhere that goes on has still to take in, once it has found all files. */
  let found: Promise<[string, Stats][]> | undefined;

  function isUnchanged(path: string, stats: Stats): boolean {
    const entry = files.get(path);
    if (!entry || entry.ctimeMs !== stats.ctimeMs || entry.mtimeMs !== stats.mtimeMs) return false;
    return entry.size === stats.size && entry.ino === stats.ino && entry.mode === modeOf(stats);
  }

  function isKnownAsLeftOut(path: string, stats: Stats): boolean {
    const entry = files.get(path);
    if (!entry || !("skipped" in entry)) return false;
    return entry.skipped === ONLY_LISTED
      ? entry.size === stats.size && entry.mtimeMs === stats.mtimeMs
      : isUnchanged(path, stats);
  }

  /** The system needed the file's room, and has left it only in the cloud. Its content is what it was. */
  const hasOnlyLeft = (path: string, entry: ShadowManifestEntry, stats: Stats) =>
    entry.size === stats.size && entry.mtimeMs === stats.mtimeMs && isOnlyListed(join(rootPath, path), stats);

  async function readGoal(path: string, found: Stats): Promise<ShadowManifestEntry | undefined> {
    const { size, mtimeMs, ctimeMs, ino } = found;
    try {
      const goal = readLink(join(rootPath, path));
      const sha = blobIdOf(goal);
      await store.addBlob(sha, goal);
      return { size, mtimeMs, ctimeMs, ino, mode: modeOf(found), sha };
    } catch (error) {
      if (isAbsence(error)) return undefined;
      return { size, mtimeMs, ctimeMs, ino, mode: modeOf(found), skipped: `unreadable: ${errorCode(error)}` };
    }
  }

  async function read(path: string, found: Stats, isUrgent: boolean): Promise<ShadowManifestEntry | undefined> {
    if (found.isDirectory() || isRepositoryName(posix.basename(path))) return REPOSITORY;
    if (found.isSymbolicLink()) return readGoal(path, found);
    // Whoever names a file reads it anyway. A look everywhere would fetch the whole folder.
    if (!isUrgent && isOnlyListed(join(rootPath, path), found)) return onlyListed(found);
    // A large file that was held because a call named it stays held, or its next change could not be taken back.
    const isWanted = isUrgent || storedOf(files.get(path));
    const most = isWanted ? limits : { ...limits, maxFileBytes: mostFileBytes };
    const content = readContent(join(rootPath, path), found, most);
    if (!content) return undefined;
    const { size, mtimeMs, ctimeMs, ino, mode } = content.stats;
    const identity = { size, mtimeMs, ctimeMs, ino, mode: mode & 0o777 };
    if (!content.bytes) return { ...identity, skipped: content.skipped };
    const sha = blobIdOf(content.bytes);
    const isKnown = sha === storedOf(files.get(path))?.sha;
    if (isUrgent && !(isKnown && store.isOnDisk(sha))) await store.saveBlob(sha, content.bytes);
    else if (!isKnown) await store.addBlob(sha, content.bytes);
    // Another write within the same tick would leave no trace, so a file this fresh is read once more.
    const isFresh = Math.abs(content.readAt - ctimeMs) < tickOf(ctimeMs);
    return { ...identity, sha, ...(isFresh && { ctimeMs: 0 }) };
  }

  function originOf(path: string, stats: Stats, goneInodes: ReadonlySet<number>, isUrgent: boolean): FileVersion {
    if (!last) return null;
    const { birthtimeMs, mtimeMs, ctimeMs, ino } = stats;
    // A call has made it, and the disk's own clock is behind: another machine's may be.
    if (isUrgent && knownAbsent.has(path) && ctimeMs < last.at - tickOf(ctimeMs)) return null;
    if (!knownAbsent.has(path) && (isUnder(last.blind, path) || isUnder(last.leftOut, path))) {
      return { skipped: NOT_REACHED };
    }
    // The file may be the only copy of something that lay elsewhere. Windows gives a new file the time of birth of one
    // that had its name some seconds ago, and who unpacks a file gives it an old time of change.
    const madeAt = haveGone.has(path) ? Math.max(birthtimeMs, mtimeMs) : birthtimeMs || mtimeMs;
    const isOlder = madeAt < last.at - tickOf(madeAt);
    return isOlder && !goneInodes.has(ino) ? { skipped: MOVED_IN } : null;
  }

  function newFolderAround(path: string): { newFolder?: string } {
    for (let end = path.indexOf("/"); end !== -1; end = path.indexOf("/", end + 1)) {
      if (!last?.folders.has(path.slice(0, end))) return { newFolder: path.slice(0, end) };
    }
    return {};
  }

  async function takeIn(
    differing: readonly [string, Stats][],
    gone: readonly string[],
    isUrgent: boolean,
  ): Promise<SeenChange[]> {
    const changes: SeenChange[] = [];
    const breathe = createBreather();
    // Of a file that was renamed, too, somebody may have written the old name anew.
    const formerPaths = [...gone, ...differing.map(([path]) => path)];
    const goneInodes = new Set(formerPaths.map((path) => files.get(path)?.ino ?? 0));
    const openMarks = [...marks, ...differing.map(([path]) => path).filter(isOpenMark)];
    for (const [path, stats] of [...gone.map((path) => [path] as const), ...differing]) {
      await breathe();
      // An earlier look through its folder has taken this file in.
      if (stats && !isUrgent && isUnchanged(path, stats)) continue;
      const known = files.get(path);
      if (known && "sha" in known && stats && !isUrgent && hasOnlyLeft(path, known, stats)) {
        files.set(path, { ...known, ctimeMs: stats.ctimeMs, ino: stats.ino });
        continue;
      }
      // A file that was left out may be worth its room only now, without having changed.
      const isLeftOut = stats && isKnownAsLeftOut(path, stats);
      const entry = stats && (await read(path, stats, isUrgent));
      // Somebody has looked at it by name meanwhile, and knows better.
      if (files.get(path) !== known) continue;
      if (entry) files.set(path, entry);
      else if (files.delete(path)) haveGone.add(path);
      if (!entry) marks.delete(path);
      else if (isOpenMark(path)) marks.add(path);
      if (isSameContent(known, entry)) continue;
      noteForCommit(path, known, storedOf(entry));
      // The first look compares with a manifest of another day: everything may differ, and no turn asks for that.
      if (isLeftOut || (!last && !named.has(path))) continue;
      const before = known || !stats ? versionOf(known) : originOf(path, stats, goneInodes, isUrgent);
      const isAged = stats && last && stats.mtimeMs < last.at - tickOf(stats.mtimeMs);
      const when = stats && {
        ...timesOf(stats),
        ...(isAged && { isAged }),
        ...newFolderAround(path),
        ...(isOpenBy(openMarks, path) && { isOpen: true }),
        ...(!isUrgent && { isByGit: likelihoodByGit(path) }),
      };
      const change = { rootId, path, before, after: versionOf(entry), seenAt: Date.now(), ...when };
      changes.push(...parted(change, passing.get(path) ?? []));
      passing.delete(path);
    }
    return withOrigins(changes);
  }

  /** Names the files that held before what has come to others. */
  function withOrigins(changes: SeenChange[]): SeenChange[] {
    const shaOf = (version: FileVersion) =>
      version && "sha" in version && !isLink(version) ? version.sha : EMPTY_BLOB;
    const arrived = new Set(changes.map(({ after }) => shaOf(after)));
    arrived.delete(EMPTY_BLOB);
    if (arrived.size === 0) return changes;
    const changed = new Set(changes.map(({ path }) => path));
    const origins = new Map(changes.flatMap(({ path, before, after }) => (after ? [[shaOf(before), path]] : [])));
    for (const [path, entry] of files) {
      if ("sha" in entry && arrived.has(entry.sha) && !changed.has(path)) origins.set(entry.sha, path);
    }
    return changes.map((change) => {
      const sha = shaOf(change.after);
      const copyOf = arrived.has(sha) ? origins.get(sha) : undefined;
      return copyOf && copyOf !== change.path ? { ...change, copyOf } : change;
    });
  }

  function noteForCommit(path: string, known: ShadowManifestEntry | undefined, now: StoredVersion | null): void {
    const isInTree = uncommitted.get(path)?.isInTree ?? storedOf(known) !== null;
    // A file that came and went between two commits is not noted: removing it could remove a folder that is back there.
    if (now || isInTree) uncommitted.set(path, { now, isInTree });
    else uncommitted.delete(path);
  }

  return {
    root,
    /** Whether what happens at this path is captured. */
    covers: (path: string) =>
      !path.split("/").some(isIgnoredName) &&
      !isExcluded(path) &&
      !isUnder([...excluded, ...(last?.leftOut ?? [])], path),

    async lookEverywhere(): Promise<{ changes: SeenChange[]; folders: FolderChange[] }> {
      const at = Date.now();
      const finding = Promise.withResolvers<[string, Stats][]>();
      found = finding.promise;
      const seen: string[] = [];
      const sizes: number[] = [];
      const differing: [string, Stats][] = [];
      const repositories: string[] = [];
      knownAbsent.clear();
      namedMeanwhile.clear();
      const isAsKnown = (path: string) => {
        const entry = files.get(path);
        if (!scout?.confirms(path, entry) || !entry || "skipped" in entry) return false;
        seen.push(path);
        sizes.push(entry.size);
        return true;
      };
      scout?.begin();
      const walk = await walkShadowRoot(rootPath, { limits, isExcluded, isAsKnown }, (path, stats) => {
        seen.push(path);
        if (stats.isFile() && stats.size <= limits.maxFileBytes) sizes.push(stats.size);
        if (!isUnchanged(path, stats)) differing.push([path, stats]);
        if (posix.basename(path) === ".git") repositories.push(path);
      });
      scout?.end(seen);
      const newCount = differing.filter(([path]) => !files.has(path)).length;
      const present = seen.length - newCount < files.size ? new Set(seen) : undefined;
      // What was not looked at is not gone.
      const unseen = [...walk.blind, ...walk.leftOut];
      const isGone = (path: string) => !present!.has(path) && !isUnder(unseen, path) && !namedMeanwhile.has(path);
      const gone = present ? [...files.keys()].filter(isGone) : [];
      // Of a project that takes long, what people write is safe before their films are.
      differing.sort(([, one], [, other]) => one.size - other.size);
      mostFileBytes = largestThatFits(sizes, limits);
      likelihoodByGit = await replacedFiles(repositories);
      finding.resolve(differing);
      const changes = await takeIn(differing, gone, false);
      found = undefined;
      for (const [path, versions] of passing) if (versions.at(-1)!.when.seenAt < at) passing.delete(path);
      const folders = last ? foldersBetween(last, walk).map((folder) => ({ rootId, ...folder })) : [];
      last = { ...walk, at };
      return { changes, folders };
    },

    /** The path has no link on its way. What an urgent look finds is on the disk when it has ended. */
    async lookAt(path: string, isUrgent: boolean): Promise<SeenChange[]> {
      let stats: Stats | undefined;
      try {
        stats = lstatSync(onDisk(join(rootPath, path)));
      } catch (error) {
        if (!isAbsence(error)) return [];
      }
      namedMeanwhile.add(path);
      try {
        if (!stats || stats.isDirectory()) {
          knownAbsent.add(path);
          return await takeIn([], files.has(path) ? [path] : [], isUrgent);
        }
        const entry = isUnchanged(path, stats) && files.get(path);
        const isHeld = entry && ("sha" in entry ? store.isOnDisk(entry.sha) : skipReasonOf(stats, limits));
        return await takeIn(entry && (isHeld || !isUrgent) ? [] : [[path, stats]], [], isUrgent);
      } finally {
        named.add(path);
      }
    },

    /**
     * Reads a text that has just changed, while the next look is still to come. Answers with the way to remember that
     * version, which that look then tells of too. Undefined for what is as it was.
     */
    async glance(path: string): Promise<(() => void) | undefined> {
      const stats = last && statsAt(join(rootPath, path));
      if (!stats?.isFile() || stats.size > LONGEST_PASSING || isUnchanged(path, stats)) return undefined;
      const content = readContent(join(rootPath, path), stats, limits);
      if (!content?.bytes || content.bytes.includes(0)) return undefined;
      const sha = blobIdOf(content.bytes);
      if (sha === storedOf(files.get(path))?.sha) return undefined;
      await store.addBlob(sha, content.bytes);
      const when = { ...timesOf(content.stats), seenAt: Date.now() };
      const version = { sha, mode: content.stats.mode & 0o777, when };
      return () => {
        const known = passing.get(path) ?? [];
        if (known.at(-1)?.sha !== sha) passing.set(path, [...known.slice(0, MOST_PASSING - 1), version]);
      };
    },

    /** Whether the last look at this path has kept what is there, and one everywhere will tell when it is gone. */
    holds: (path: string) => last !== undefined && storedOf(files.get(path)) !== null,

    /** Of a file that has not changed since it was read. */
    contentOf: (path: string, stats: Stats) => (isUnchanged(path, stats) ? storedOf(files.get(path))?.sha : undefined),

    /** What a look everywhere has found in the folder, and has not come to yet. */
    async lookThrough(folder: string): Promise<SeenChange[]> {
      return takeIn(
        ((await found) ?? []).filter(([path]) => isUnder([folder], path)),
        [],
        false,
      );
    },

    /** What is seen from now on is for the next commit. */
    takeDelta(): TreeDelta {
      const files = new Map([...uncommitted].map(([path, { now }]) => [path, now]));
      uncommitted = new Map();
      return { rootId, treeSha, files };
    },
    committedAs(tree: string): CapturedRoot {
      treeSha = tree;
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

/** Nobody tells what has become of folders that one of the walks has not entered. */
function foldersBetween(before: ShadowWalk, now: ShadowWalk): Omit<FolderChange, "rootId">[] {
  const unseen = [before, now].flatMap(({ blind, leftOut }) => [...blind, ...leftOut]);
  const missingIn = (other: ShadowWalk, { folders }: ShadowWalk, isNew: boolean) =>
    [...folders].filter((path) => !other.folders.has(path) && !isUnder(unseen, path)).map((path) => ({ path, isNew }));
  return [...missingIn(now, before, false), ...missingIn(before, now, true)];
}

/** Sync programs give a file the time that it has elsewhere, but nobody can have written it before it was there. */
const timesOf = ({ ctimeMs, mtimeMs, birthtimeMs, size }: Stats) => ({
  changedAt: ctimeMs,
  writtenAt: Math.max(mtimeMs, birthtimeMs),
  size,
});

function statsAt(path: string): Stats | undefined {
  try {
    return lstatSync(onDisk(path), { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** Into the steps from each version that was caught in between to the next. */
function parted(change: SeenChange, [passed, ...later]: readonly PassingVersion[]): SeenChange[] {
  if (!passed) return [change];
  const { isAged: _isAged, ...first } = change;
  const { before, after, changedAt } = change;
  const { sha, mode, when } = passed;
  const isAt = (version: FileVersion) => version !== null && "sha" in version && version.sha === sha;
  if (isAt(before) || when.changedAt === changedAt) return parted(change, later);
  const overtakenAt = later[0]?.when.changedAt ?? changedAt;
  const caught = { ...first, ...when, overtaken: { ...(overtakenAt && { at: overtakenAt }) } };
  if (isAt(after) && later.length === 0) return [caught];
  const version = { sha, mode };
  return [{ ...caught, after: version }, ...parted({ ...change, before: version }, later)];
}

/** Of a project that holds more than we keep, the largest files are left out. */
function largestThatFits(sizes: number[], { maxFileBytes, maxTotalBytes }: ShadowWalkLimits): number {
  if (sizes.reduce((sum, size) => sum + size, 0) <= maxTotalBytes) return maxFileBytes;
  let room = maxTotalBytes;
  const tooMuch = sizes.sort((one, other) => one - other).findIndex((size) => (room -= size) < 0);
  return sizes[tooMuch]! - 1;
}
