/**
 * The one exception from taking back all that the agent has done: a file stays when it is the last to hold something that
 * somebody else had written. What was there before the turns comes back with them, so it only applies where others have been
 * at work too, and costs next to nothing elsewhere.
 */
import { lstatSync } from "node:fs";
import { basename, isAbsolute, join } from "node:path";
import { isLink, onDisk } from "../files";
import { openArchive } from "./archived";
import { piecesIn, piecesOf, textOf } from "./pieces";
import { allStepsOf, keep, LAST_COPY, type ChangedFiles, type PlannedFile } from "./planned-file";
import type { Replacement, TurnAttribution } from "./records";
import type { PlanningTools } from "./restore-plan";
import { readContent } from "./read-content";
import { rootStatusOf, walkShadowRoot } from "./walk";
import { writtenByOthers } from "./written-by-others";

/** Larger ones are only compared as wholes. */
const LONGEST_TEXT = 4 * 1024 ** 2;
const READ_AT_ONCE = 5000;
/** With more pieces × texts, only whole lines are compared. */
const MOST_COMPARED = 2_000_000;

/** By what it holds, where a content can be read: on the disk, or in the repository. */
type Contents = Map<string, { path?: string }>;
type Held = [sha: string, place: { path?: string }];

interface TakenBack {
  records: readonly TurnAttribution[];
  files: ChangedFiles;
  putAside?: readonly string[] | undefined;
}

export async function withoutLosses(
  planned: readonly PlannedFile[],
  going: TakenBack,
  tools: PlanningTools,
): Promise<readonly PlannedFile[]> {
  const lastCopiesAmong = lookForLastCopies(going, tools);
  for (let plan = planned; ;) {
    const next = withoutObstructed(plan);
    const last = await lastCopiesAmong(next);
    if (last.size === 0 && next.every((file, place) => file === plan[place])) return plan;
    const stay = (file: PlannedFile) => ({ entry: { ...file.entry, ...keep("preexisting-file", LAST_COPY) } });
    plan = next.map((file) => (last.has(file) ? stay(file) : file));
  }
}

/** A file that stays can hold up those that need its place. */
function withoutObstructed(planned: readonly PlannedFile[]): readonly PlannedFile[] {
  const removed = new Set(planned.flatMap(({ entry }) => (entry.action === "delete" ? [entry.path] : [])));
  return planned.map((file) => {
    const { obstacle } = file.work ?? {};
    if (!obstacle?.files.some((path) => !removed.has(path))) return file;
    return { entry: { ...file.entry, ...obstacle.otherwise } };
  });
}

function lookForLastCopies({ records, files, putAside = [] }: TakenBack, tools: PlanningTools) {
  const { store, scratch, limits } = tools;
  let written: Promise<Replacement[]> | undefined;
  let present: Promise<Map<string, string>> | undefined;
  /** Of a text its lines, of anything else only that it is this. */
  const known = new Map<string, string[]>();

  function bytesAt(path: string): Buffer | undefined {
    const found = lstatSync(onDisk(path), { throwIfNoEntry: false });
    return found && readContent(path, found, limits)?.bytes;
  }

  function piecesOfContent(sha: string, bytes: Buffer): string[] {
    const text = bytes.length <= LONGEST_TEXT ? textOf(bytes) : undefined;
    return text === undefined ? [`\0${sha}`] : piecesOf(text);
  }

  async function readAll(shas: readonly string[]): Promise<void> {
    const unknown = shas.filter((sha) => !known.has(sha));
    const sizes = await store.sizesOf(unknown);
    await scratch.extract([...sizes.keys()]);
    for (const sha of unknown) {
      const isThere = sizes.has(sha) && !scratch.isDamaged(sha);
      known.set(sha, isThere ? piecesOfContent(sha, scratch.read(sha)) : [`\0${sha}`]);
    }
  }

  /** What will be there after the restore. */
  async function contentsAfter(planned: readonly PlannedFile[]): Promise<Contents> {
    const changed = new Set(planned.flatMap(({ entry, work }) => (work ? entry.path : [])));
    const contents: Contents = new Map(putAside.map((sha) => [sha, {}]));
    for (const [path, sha] of await (present ??= filesOf(records, files, tools)))
      if (!changed.has(path)) contents.set(sha, { path });
    for (const { work } of planned)
      if (work?.wanted && !isLink(work.wanted) && !contents.has(work.wanted.sha)) contents.set(work.wanted.sha, {});
    return contents;
  }

  /** Takes out of `pieces` what will be there. */
  async function strike(pieces: Set<string>, contents: readonly Held[], inLines: boolean): Promise<void> {
    if (pieces.size === 0) return;
    const stored = await store.sizesOf(contents.flatMap(([sha, { path }]) => (path === undefined ? sha : [])));
    for (let place = 0; place < contents.length; place += READ_AT_ONCE) {
      const some = contents.slice(place, place + READ_AT_ONCE);
      await scratch.extract(some.flatMap(([sha]) => (stored.has(sha) ? sha : [])));
      for (const [sha, { path }] of some) {
        const bytes = path !== undefined ? bytesAt(path) : scratch.has(sha) ? scratch.read(sha) : undefined;
        const text = bytes && bytes.length <= LONGEST_TEXT ? textOf(bytes) : undefined;
        if (text !== undefined) for (const piece of piecesIn(text, pieces, inLines)) pieces.delete(piece);
        if (pieces.size === 0) return;
      }
    }
  }

  const hasNameOfOriginal = ({ entry }: PlannedFile) =>
    files.get(entry.path)!.changes.some(({ copyOf }) => copyOf && basename(copyOf.path) === basename(entry.path));

  function piecesHeldBy(
    { entry, work }: PlannedFile,
    { pieces, gone, inLines }: { pieces: ReadonlySet<string>; gone: ReadonlySet<string>; inLines: boolean },
  ): string[] {
    const bytes = bytesAt(entry.path);
    const text = bytes && bytes.length <= LONGEST_TEXT ? textOf(bytes) : undefined;
    if (text !== undefined) return piecesIn(text, pieces, inLines);
    const holds = inLines && bytes && openArchive(bytes);
    const isHeld = (sha: string) => sha === work!.foundSha || (holds && scratch.has(sha) && holds(scratch.read(sha)));
    const held = [...gone].filter(isHeld);
    return held.flatMap((sha) => known.get(sha)!).filter((piece) => pieces.has(piece));
  }

  return async (planned: readonly PlannedFile[]): Promise<ReadonlySet<PlannedFile>> => {
    const changing = planned.filter(({ work }) => work?.found?.isFile() && work.foundSha !== work.wanted?.sha);
    if (changing.length === 0) return new Set();
    const contents = await contentsAfter(planned);
    const others = [...(await (written ??= writtenByOthers(records, files, store))), ...writtenSince(changing, files)];
    const missing = others.filter(({ sha }) => !contents.has(sha));
    if (missing.length === 0) return new Set();
    const gone = new Set(missing.map(({ sha }) => sha));

    for (const { entry, work } of changing) {
      const sha = work!.foundSha!;
      if (!gone.has(sha) || known.has(sha)) continue;
      const bytes = bytesAt(entry.path);
      if (bytes) known.set(scratch.put(bytes), piecesOfContent(sha, bytes));
    }
    await readAll([...gone, ...missing.flatMap(({ former }) => former ?? [])]);
    const pieces = new Set(
      missing.flatMap(({ sha, former }) => {
        const before = new Set(former && known.get(former));
        return known.get(sha)!.filter((piece) => !before.has(piece));
      }),
    );
    // What has come since the turns most likely holds it, and is mostly much less than all that goes back.
    const old = new Set(others.map(({ sha }) => sha));
    const { since = [], before = [] } = Object.groupBy(contents, ([sha]) => (old.has(sha) ? "before" : "since"));
    if (since.length < changing.length) await strike(pieces, since, false);
    if (pieces.size === 0) return new Set();

    const inLines = pieces.size * changing.length < MOST_COMPARED;
    const holders = changing.map((file) => ({
      file,
      holds: new Set(piecesHeldBy(file, { pieces, gone, inLines })),
      hasNameOfOriginal: hasNameOfOriginal(file),
    }));
    const atStake = new Set(holders.flatMap(({ holds }) => [...holds]));
    await strike(atStake, [...since, ...before], atStake.size * contents.size < MOST_COMPARED);
    return fewThatHold(atStake, holders);
  };
}

interface Holder {
  file: PlannedFile;
  holds: ReadonlySet<string>;
  hasNameOfOriginal: boolean;
}

/** Rather files that would only be removed than such as something comes back to. */
function fewThatHold(pieces: ReadonlySet<string>, holders: readonly Holder[]): Set<PlannedFile> {
  const left = new Set(pieces);
  const rankOf = ({ file, holds, hasNameOfOriginal }: Holder) =>
    (file.work!.wanted ? 0 : 1e9) + 2 * holds.size + Number(hasNameOfOriginal);
  const inOrder = holders.toSorted((one, other) => rankOf(other) - rankOf(one));
  return new Set(
    inOrder.flatMap(({ file, holds }) => ([...holds].filter((piece) => left.delete(piece)).length > 0 ? file : [])),
  );
}

/** What others have made of a file since its last turn. */
function writtenSince(changing: readonly PlannedFile[], files: ChangedFiles): Replacement[] {
  return changing.flatMap(({ entry, work }) => {
    const steps = files.get(entry.path)!.changes.flatMap(allStepsOf);
    const sha = work!.foundSha!;
    const former = steps.at(-1)?.after?.sha;
    const isKnown = steps.some(({ before, after }) => before?.sha === sha || after?.sha === sha);
    return isKnown ? [] : { sha, ...(former && { former }) };
  });
}

/** What lies in the turns' folders, and what was copied from elsewhere and is still there. By path. */
async function filesOf(
  records: readonly TurnAttribution[],
  files: ChangedFiles,
  { limits, contentAt }: PlanningTools,
): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  const roots = new Map(records.flatMap((record) => record.roots).map((root) => [root.rootPath, root]));
  for (const { rootPath, files: only } of roots.values()) {
    if (rootStatusOf(rootPath) !== "ok") continue;
    const isExcluded = (path: string) => only !== undefined && !only.includes(path);
    await walkShadowRoot(rootPath, { limits, isExcluded, isAsKnown: () => false }, (path, stats) => {
      const absolutePath = join(rootPath, path);
      const sha = stats.isFile() && contentAt(absolutePath, stats);
      if (sha) found.set(absolutePath, sha);
    });
  }
  const changes = [...files.values()].flatMap((file) => file.changes);
  for (const path of new Set(changes.flatMap(({ copyOf }) => copyOf?.path ?? []).filter(isAbsolute))) {
    const stats = lstatSync(onDisk(path), { throwIfNoEntry: false });
    const sha = stats?.isFile() && contentAt(path, stats);
    if (sha) found.set(path, sha);
  }
  return found;
}
