/** The one classification: what taking turns back makes of each file. A preview shows it, and a restore carries it out. */
import { createHash } from "node:crypto";
import { lstatSync, readdirSync, type Stats } from "node:fs";
import { dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { anySpelling, errorCode, isLink, LINK_MODE, listedPath, onDisk, readLink } from "../files";
import { withoutLosses } from "./last-copies";
import { blobIdOf, isObjectId, type ObjectStore } from "./object-store";
import { allStepsOf, keep, skip, type ChangedFiles, type Obstacle, type PlannedFile } from "./planned-file";
import { NOT_REACHED, ONLY_LISTED } from "./records";
import type { ExplainedOutcome as Outcome, FileStep, ShadowRestoreEntry, StoredVersion } from "./records";
import type { TurnAttribution, TurnFileChange } from "./records";
import { readContent } from "./read-content";
import { holdsAllOf, mergeTexts, withInsertions } from "./shared-text";
import { createBreather, isAbsence, isIgnoredName, rootStatusOf, type ShadowWalkLimits } from "./walk";

export type Scratch = ReturnType<ObjectStore["openScratch"]>;
/**
 * Null means that no file is there, before or after a step or on the disk now.
 */
type Version = StoredVersion | null;

export interface RestoreOrder {
  /** Of one session, oldest first, and at least one. */
  records: readonly TurnAttribution[];
  /** Absolute paths to leave alone. */
  except: readonly string[];
  /** Absolute paths whose doubtful changes go back too, with all those of the same command. */
  including?: readonly string[] | undefined;
  /** The ids of contents that others hold outside of all files. */
  putAside?: readonly string[] | undefined;
}

export interface PlanningTools {
  store: ObjectStore;
  scratch: Scratch;
  limits: ShadowWalkLimits;
  /** The id of what is in this file. */
  contentAt(path: string, stats: Stats): string | undefined;
}

/**
 * Given when the record names no root with the change's `rootId`. The path is then only the
 * recorded `absolutePath`, and the disk is not looked at for it.
 */
const LEFT_BEHIND: Outcome = { action: "skip", reason: "missing-root", detail: "改动发生在项目原来的文件夹里" };
/**
 * Holds for each input of a merge by itself, not for their sum.
 */
const MAX_MERGE_BYTES = 4 * 1024 ** 2;
const MAX_TRIED_BYTES = 64 * 1024 ** 2;
const MOST_TRIED = 2000;
const SKIP_REASONS: Readonly<Record<string, string>> = {
  symlink: "符号链接",
  "not-regular-file": "不是普通文件",
  "file-too-large": "文件过大",
  excluded: "位于不采集的目录中",
  [ONLY_LISTED]: "内容只在网盘上",
  repository: "Git 等版本库的历史",
};

/**
 * Reads the disk but changes no file in the person's folders. For each path it makes one decision
 * from confirmed changes alone and, where there is doubt, a second with the doubtful ones. Then it
 * settles between them, marks damaged contents, and lets `withoutLosses` hold back what must stay.
 */
export async function planRestore({ records, except, including, putAside }: RestoreOrder, tools: PlanningTools) {
  const files: ChangedFiles = new Map();
  /** By the name that each renamed file has now. */
  const formerNames = new Map<string, string>();
  for (const { roots, changes } of records) {
    for (const change of changes) {
      const rootPath = roots.find(({ rootId }) => rootId === change.rootId)?.rootPath;
      const path = rootPath ? join(rootPath, change.path) : change.absolutePath;
      // Keyed by absolute path, so changes of several turns to one file come together. As the
      // records are oldest first, so is each list of changes, which `stepsToReverse` relies on.
      if (!files.has(path)) files.set(path, { rootPath, changes: [] });
      files.get(path)!.changes.push(change);
      const from = rootPath && change.movedFrom && join(rootPath, change.movedFrom);
      if (!from) continue;
      // The latest name comes last.
      const former = formerNames.get(from) ?? from;
      // A Map keeps a key's first position when it is set again. Deleting first moves the name to
      // the end, where the inversion into `renames` lets it win. Renaming a to b and then b to c
      // gives b→a and c→a, and so `renames` says a→c.
      formerNames.delete(path);
      formerNames.set(path, former);
    }
  }
  const steps = records.flatMap(({ changes }) => changes).flatMap(allStepsOf);
  const shas = steps.flatMap(({ before, after }) => [before?.sha, after?.sha]).filter(isObjectId);
  // From here on, an id without an entry in `sizes` counts as content that the store cannot
  // supply. Merged texts made during planning have no entry either, so their length comes from
  // their bytes.
  const sizes = await tools.store.sizesOf([...new Set(shas)]);
  const reversing = { ...tools, sizes, folders: new Map() };
  const spared = new Set(except);
  const namesakes = Map.groupBy(files.keys(), anySpelling);
  const groups = groupsOf(records);
  // One included path brings in its whole group, so all files with that group key switch to their
  // doubtful steps together.
  const included = new Set(including?.map((path) => groups.get(path)));

  // Must come before the loop: the merges in it ask for the same contents again, one file at a
  // time.
  await extractForMerges(files, reversing);
  const renames = new Map([...formerNames].map(([now, former]) => [former, now]));
  const planned: PlannedFile[] = [];
  for (const [path, { rootPath, changes }] of files) {
    const { rootId, path: relativePath } = changes[0]!;
    const place = { path, rootId, relativePath };
    // Both choices are judged by one reading of the file.
    let target: Target | Outcome | undefined;
    async function decide(own: readonly TurnFileChange[]): Promise<Decision> {
      // The refusals that need only the record come first and spare a look at the disk. The latest
      // change alone is asked here; refusals of earlier ones turn up in `stepsToReverse` and stop
      // the reversal halfway.
      const refusal = own.length === 0 ? notOurs(changes) : gateOf(own.at(-1)!);
      if (refusal) return { outcome: refusal };
      const hasNamesake = namesakes.get(anySpelling(path))!.length > 1;
      target ??= rootPath ? findTarget(rootPath, relativePath, hasNamesake, reversing) : LEFT_BEHIND;
      if ("action" in target) return { outcome: target };
      // An error while reversing one file keeps that file as it is and does not end the plan for
      // the others.
      const { outcome, wanted, isPartial } = await reverseAll(own, target, reversing).catch((error: Error) => ({
        outcome: keep("merge-unavailable", error.message),
        wanted: undefined,
        isPartial: true,
      }));
      const { found, obstacle, current } = target;
      // Behind a link the file counts as absent, so reversing an edit would report it as deleted
      // after the turn. The link itself is the truer reason.
      const isBehindLink = obstacle?.otherwise.action === "skip" && outcome.action === "keep-current";
      // Undefined means that the file stays; null is a real result and means that it is to be
      // deleted. A check for falsiness would lose the deletions.
      if (wanted === undefined) return { outcome: isBehindLink ? obstacle.otherwise : outcome };
      const { newFolder } = changes[0]!;
      return {
        outcome,
        work: { rootPath: rootPath!, found, foundSha: current?.sha, wanted, isPartial, obstacle, newFolder },
      };
    }

    const certain = await decide(changes.filter(isConfirmed));
    if (spared.has(path)) {
      // A spared file that is already as it was keeps that outcome: what was moved out of it may go back.
      planned.push({ entry: { ...place, ...(certain.work ? skip("excluded") : certain.outcome) } });
      continue;
    }
    const hasDoubt = changes.some(({ stepsWithDoubtful }) => stepsWithDoubtful);
    // Without doubtful steps both decisions would be the same, so the first one serves for both.
    const whole = hasDoubt ? await decide(changes.map(withDoubtful).filter(isConfirmed)) : certain;
    const group = groups.get(path)!;
    const { outcome, work, choice } = choose(certain, whole, { group, isIncluded: included.has(group) });
    // The cast holds because `work`, and a choice, only come from a decision that got past the
    // check for an outcome in `target`. The revision describes the very reading that the decision
    // was based on.
    const found = (work || choice) && { currentRevision: revisionOf(target as Target) };
    const renamedTo = renames.get(path);
    const more = { ...found, ...(renamedTo && { renamedTo }), ...(choice && { choice }) };
    planned.push({ entry: { ...place, ...outcome, ...more }, ...(work && { work }) });
  }
  // Has to precede the check for damage below, which asks the scratch about these contents.
  await extractSome(planned, reversing);
  const readable = planned.map((file) =>
    isUnreadable(file.work, tools.scratch) ? { entry: { ...file.entry, ...UNREADABLE } } : file,
  );
  // The check for losses must see the same steps that the decisions used. Otherwise it would judge
  // an included group by its confirmed steps only.
  const chosen = new Map(
    [...files].map(([path, { changes, ...file }]) => {
      const isIncluded = included.has(groups.get(path));
      return [path, { ...file, changes: isIncluded ? changes.map(withDoubtful) : changes }];
    }),
  );
  return [...(await withoutLosses(readable, { records, files: chosen, putAside }, tools)), ...writtenOutside(records)];
}

export const UNREADABLE = skip("boundary-unreadable", "历史中保存的旧内容已损坏");
/** The disk has damaged what would be put there. */
export const isUnreadable = (work: PlannedFile["work"], scratch: Scratch) =>
  work?.wanted ? scratch.isDamaged(work.wanted.sha) : false;

/** Of files that others have changed since. One by one, git would be started anew for each of thousands. */
async function extractForMerges(files: ChangedFiles, { scratch, sizes, folders, contentAt }: Reversing): Promise<void> {
  const breathe = createBreather();
  const wanted = new Set<string>();
  for (const [path, { rootPath, changes }] of files) {
    await breathe();
    const steps = changes.flatMap(allStepsOf);
    const shas = steps.flatMap(({ before, after }) => [before, after]).flatMap((version) => version?.sha ?? []);
    // Without any earlier version there is nothing to merge with: a file that the turns created is
    // either deleted or kept.
    if (!rootPath || !steps.some(({ before }) => before)) continue;
    const place = findPlace(rootPath, changes[0]!.path, folders);
    const found = "action" in place ? undefined : place.found;
    if (!found?.isFile() || found.size > MAX_MERGE_BYTES) continue;
    const sha = contentAt(path, found);
    // A file whose content equals a recorded version goes back without a merge, unless the step
    // was shared. Only content that no step knows needs the texts beforehand.
    if (sha === undefined || shas.includes(sha)) continue;
    // An unknown size counts as infinite, so contents missing from the store are not asked for.
    for (const known of shas) if ((sizes.get(known) ?? Infinity) <= MAX_MERGE_BYTES) wanted.add(known);
  }
  await scratch.extract([...wanted]);
}

/** Who is shown a plan hears of damage in it, unless it would take long to read all. */
async function extractSome(planned: readonly PlannedFile[], { scratch, sizes }: Reversing): Promise<void> {
  let room = MAX_TRIED_BYTES;
  const shas = new Set(planned.flatMap(({ work }) => work?.wanted?.sha ?? []));
  const some = [...shas].slice(0, MOST_TRIED);
  // The size is subtracted even when it no longer fits, so the first content beyond the limit ends
  // the selection. With 40, 30 and 10 MiB, the room goes from 64 to 24, -6 and -16: only the first
  // is extracted. Merged texts have no size here and are passed over.
  await scratch.extract(some.filter((sha) => sizes.has(sha) && (room -= sizes.get(sha)!) >= 0));
}

/** Files that were changed while the same commands ran belong together. */
function groupsOf(records: readonly TurnAttribution[]): ReadonlyMap<string, string> {
  const groups = new Map<string, string>();
  for (const { turnId, changes, roots } of records) {
    for (const { rootId, path, absolutePath, doubtfulSeq } of changes) {
      const rootPath = roots.find((root) => root.rootId === rootId)?.rootPath;
      // The key joins the turn with the first number of `doubtfulSeq`, such as `t1:5`. If a path
      // is doubtful in several records, the latest one decides its group.
      if (doubtfulSeq) groups.set(rootPath ? join(rootPath, path) : absolutePath, `${turnId}:${doubtfulSeq[0]}`);
    }
  }
  return groups;
}

type Decision = Pick<PlannedFile, "work"> & { outcome: Outcome };

/**
 * The mode is written in decimal, so 0o644 ends the text with `:420`. A change of rights alone
 * therefore gives another revision.
 */
export const revisionText = (bytes: Buffer, mode: number) =>
  `${createHash("sha256").update(bytes).digest("hex")}:${mode}`;
/**
 * `findTarget` sets `bytes` wherever it sets a `current` that is not null, which is what the
 * assertion rests on. A place taken by an obstacle also counts as absent.
 */
const revisionOf = ({ current, bytes }: Target) => (current ? revisionText(bytes!, current.mode) : "absent");
const isConfirmed = ({ attribution }: TurnFileChange) => attribution === "confirmed";
/**
 * Makes a copy and leaves the record untouched. Changes without doubtful steps keep their own
 * attribution, so an unconfirmed one among them is still filtered out afterwards.
 */
const withDoubtful = (change: TurnFileChange): TurnFileChange =>
  change.stepsWithDoubtful ? { ...change, attribution: "confirmed", steps: change.stepsWithDoubtful } : change;

/** There is a choice only where it makes a difference. */
function choose(
  certain: Decision,
  whole: Decision,
  { group, isIncluded }: { group: string; isIncluded: boolean },
): Decision & Pick<ShadowRestoreEntry, "choice"> {
  // When the doubtful steps lead to nothing that can be done, there is nothing to offer. If they
  // show that the file is already as it was, that is reported instead of the refusal for
  // unconfirmed changes.
  if (!whole.work) return !certain.work && whole.outcome.reason === "already-restored" ? whole : certain;
  // Compares content id and mode. Two deletions are equal as well, both being null, while a
  // missing `work` gives undefined and so differs from a deletion.
  if (isDeepStrictEqual(certain.work?.wanted, whole.work.wanted)) return certain;
  // The side not taken is not lost: its outcome goes along as `otherwise`, so the entry can tell
  // what the other choice would do.
  const [chosen, other] = isIncluded ? [whole, certain] : [certain, whole];
  return { ...chosen, choice: { isIncluded, group, otherwise: other.outcome } };
}

function notOurs(changes: readonly TurnFileChange[]): Outcome {
  const isDoubtful = changes.some(({ doubtfulSeq }) => doubtfulSeq);
  return skip("unconfirmed-change", isDoubtful ? "在命令运行期间变化，可能是你自己改的" : undefined);
}

/** What the record alone says against taking a change back. */
function gateOf({ captureSkipped, preexisting }: TurnFileChange): Outcome | undefined {
  if (preexisting) return keep("preexisting-file");
  if (captureSkipped === NOT_REACHED) return skip("partial-evidence", "快照不完整，不删除文件");
  // A reason without a text in the table is shown as its bare code.
  if (captureSkipped) return skip("capture-skipped", `采集时跳过：${SKIP_REASONS[captureSkipped] ?? captureSkipped}`);
  return undefined;
}

interface Target {
  /**
   * Null both when nothing is there and when an obstacle has the place; `obstacle` tells the two
   * apart.
   */
  current: Version;
  found?: Stats;
  bytes?: Buffer;
  obstacle?: Obstacle;
}

/**
 * The key `action` marks a refusal. An empty object is a valid place where nothing lies at
 * present.
 */
type Place = Outcome | Pick<Target, "found" | "obstacle">;

/** By folder, what keeps anybody from going on to the files in it. */
type KnownFolders = Map<string, Place | undefined>;

/**
 * Nothing is ever read or written through a link, nor in a repository's own folder. Who asks for thousands of places at
 * once keeps the folders.
 */
export function findPlace(rootPath: string, relativePath: string, known: KnownFolders = new Map()): Place {
  // Elsewhere than on Windows a backslash is an ordinary character in a name and must not split
  // it.
  const steps = relativePath.split(process.platform === "win32" ? /[/\\]/ : "/");
  // The pattern matches an empty name, `.` and `..`. So `../x` is refused, as are `/x`, `a//b` and
  // an empty path, before anything is joined to the root or read.
  if (steps.some((name) => /^\.{0,2}$/.test(name) || isIgnoredName(name))) return skip("unsafe-path");
  const path = join(rootPath, relativePath);
  const folder = dirname(path);
  try {
    // Asks with `has` because undefined is a stored answer too: the way is free. If `barrierOn`
    // throws, as for a folder that is gone, nothing is stored and the next file in it looks again.
    if (!known.has(folder)) known.set(folder, barrierOn(rootPath, steps.slice(0, -1)));
    // A barrier stands for every file in the folder. `lstat` does not follow a link at the last
    // step, so the link itself is found.
    return known.get(folder) ?? { found: lstatSync(onDisk(path)) };
  } catch (error) {
    return isAbsence(error) ? {} : keep("current-unreadable", `读取失败：${errorCode(error)}`);
  }
}

function barrierOn(rootPath: string, folders: readonly string[]): Place | undefined {
  if (rootStatusOf(rootPath) !== "ok") return skip("missing-root");
  let path = rootPath;
  // Goes from the root downwards and stops at the first barrier. For `a/b/c.txt` it looks at `a`,
  // then at `a/b`; looking at the deeper one first would already pass through a link at `a`.
  for (const name of folders) {
    const stats = lstatSync(onDisk((path = join(path, name))));
    const obstacle = (otherwise: Outcome) => ({ obstacle: { files: [path], otherwise } });
    if (stats.isSymbolicLink()) return obstacle(skip("unsafe-path", "路径经过符号链接"));
    if (!stats.isDirectory()) return obstacle(keep("current-unreadable", "所在文件夹的位置上已有同名文件"));
  }
  return undefined;
}

function findTarget(
  rootPath: string,
  relativePath: string,
  hasNamesake: boolean,
  { limits, folders }: Pick<Reversing, "limits" | "folders">,
): Target | Outcome {
  const place = findPlace(rootPath, relativePath, folders);
  if ("action" in place) return place;
  // Keeps a possible obstacle from the folders above. Reversing then starts from an absent file,
  // and `withoutLosses` later checks whether the obstacle goes away in the same restore.
  if (!place.found) return { ...place, current: null };
  try {
    if (place.found.isSymbolicLink()) {
      // The content of a link is where it points, not the file it points to.
      const bytes = readLink(join(rootPath, relativePath));
      return { found: place.found, bytes, current: { sha: blobIdOf(bytes), mode: LINK_MODE } };
    }
    const obstacle = place.found.isDirectory()
      ? folderAt(join(rootPath, relativePath))
      : hasNamesake && namesakeAt(rootPath, relativePath);
    // Whatever has the place is not this file, so its content must not be taken for the current
    // version.
    if (obstacle) return { obstacle, current: null };
  } catch (error) {
    return keep("current-unreadable", `读取失败：${errorCode(error)}`);
  }
  if (!place.found.isFile()) return keep("current-unreadable", "路径不是普通文件");
  const content = readContent(join(rootPath, relativePath), place.found, limits);
  if (!content?.bytes) return keep("current-unreadable", "无法计算当前文件摘要");
  const { stats, bytes } = content;
  // Uses the stats that came with the bytes, not those of the earlier look, so that both belong to
  // one reading. Only the permission bits are kept, as the file type would spoil comparisons of
  // modes.
  return { found: stats, bytes, current: { sha: blobIdOf(bytes), mode: stats.mode & 0o777 } };
}

function folderAt(path: string): Obstacle {
  // Folders are left out, so a tree of empty folders gives an empty list and holds nothing up.
  // Otherwise each file inside must be deleted by the same plan.
  const inside = readdirSync(path, { recursive: true, withFileTypes: true }).filter((entry) => !entry.isDirectory());
  return {
    files: inside.map(({ parentPath, name }) => join(parentPath, name)),
    otherwise: keep("current-unreadable", "路径不是普通文件"),
  };
}

function namesakeAt(rootPath: string, relativePath: string): Obstacle | undefined {
  const listed = listedPath(rootPath, relativePath);
  // When the folder lists the same spelling that was asked for, the file found is the right one.
  // Another spelling means that the disk has answered with its namesake.
  return !listed || listed === join(rootPath, relativePath)
    ? undefined
    : { files: [listed], otherwise: keep("current-unreadable", "已有仅大小写不同的同名文件") };
}

type Reversing = PlanningTools & { sizes: ReadonlyMap<string, number>; folders: KnownFolders };

/** Goes back step by step for as long as that is safe. `wanted` is absent when the file stays as it is. */
async function reverseAll(changes: readonly TurnFileChange[], { current, bytes }: Target, tools: Reversing) {
  // Starts with what is on the disk. Each step then works on the result of the one before it, not
  // on the disk again.
  let state = { version: current, bytes };
  let isMerged = false;
  let refusal: Outcome | undefined;
  for (const step of stepsToReverse(changes, current)) {
    const reversed = "action" in step ? step : await reverse(step, state.version, state.bytes, tools);
    // The first refusal ends the way back, because older steps build on the one that could not be
    // undone. What was reached until then still counts: with A→B→C and A missing from the store, C
    // goes back to B and the result is partial.
    if ("action" in reversed) {
      refusal = reversed;
      break;
    }
    // If only the mode changed, the bytes in hand are still right and stay. If the content
    // changed, a step that returns no bytes has reached a stored version, which also clears
    // `isMerged`.
    if (reversed.version?.sha !== state.version?.sha) {
      isMerged = reversed.bytes !== undefined;
      state = { version: reversed.version, bytes: reversed.bytes };
    } else state = { ...state, version: reversed.version };
  }

  const wanted = state.version;
  // Two absent versions are equal here too, as both sides give undefined. Coming back to the
  // starting content and mode also means that nothing is to be done.
  if (wanted?.sha === current?.sha && wanted?.mode === current?.mode) {
    return { outcome: refusal ?? skip("already-restored"), isPartial: true };
  }
  if (!wanted) return { wanted, outcome: DELETED, isPartial: refusal !== undefined };
  // A merged text exists only in memory until now; whoever carries out the plan reads it from the
  // scratch by its id.
  if (state.bytes) tools.scratch.put(state.bytes);
  const remark = refusal && {
    detail: `只撤销了较晚的改动，更早的改动已保留${refusal.detail ? `（${refusal.detail}）` : ""}`,
  };
  const outcome: Outcome = { action: "restore", reason: isMerged ? "clean-merge" : "restored-verbatim", ...remark };
  return { wanted, outcome, isPartial: refusal !== undefined };
}

/**
 * Somebody was writing in the file while the command changed it, or has saved it again under the name that the command took
 * from it. What has come in between stays. Undefined for what is no text.
 */
async function reverseShared(
  { before, after }: FileStep<Version>,
  current: StoredVersion,
  bytes: Buffer | undefined,
  { scratch, sizes }: Reversing,
) {
  if (!before) return keep("edited-after-turn");
  const shas = [before.sha, current.sha, after?.sha ?? before.sha];
  // Undefined lets `reverse` go on with the ordinary rules. A size that is not in the store is
  // taken from the bytes in hand, and counts as infinite without them.
  if (Math.max(...shas.map((sha) => sizes.get(sha) ?? bytes?.length ?? Infinity)) > MAX_MERGE_BYTES) return undefined;
  if (bytes) scratch.put(bytes);
  await scratch.extract(shas);
  const [former, now, left] = shas.map((sha) => scratch.read(sha)) as [Buffer, Buffer, Buffer];
  // The command took the file away and it is there again. If it still holds all of the former
  // text, it stays as it is and older steps can go on from it.
  if (!after) return holdsAllOf(now, former) ? { version: current, bytes } : undefined;
  const whole = withInsertions(former, left);
  // Here `left`, the text after the step, is the common base, and `whole` is the former text with
  // the insertions that `withInsertions` gives it.
  const text = whole && mergeTexts(left, now, whole);
  const mode = current.mode === after.mode ? before.mode : current.mode;
  return text && { version: { sha: scratch.put(text), mode }, bytes: text };
}

/** The latest first. Some may have been taken back before: then the file is as it was before one of them. */
function stepsToReverse(changes: readonly TurnFileChange[], current: Version): (Outcome | FileStep<Version>)[] {
  // A change that the record speaks against becomes a refusal in its place in the order, so newer
  // steps are still reversed before it stops the loop.
  const steps = changes.flatMap<Outcome | FileStep<Version>>((change) => gateOf(change) ?? change.steps ?? []);
  const hasLeft = (side: "before" | "after") => (step?: Outcome | FileStep<Version>) =>
    step !== undefined && !("action" in step) && step[side]?.sha === current?.sha;
  // If the file is as the last step left it, all steps are reversed. Otherwise the latest step
  // that started from this content counts as undone, with all after it. With A→B, B→C, C→D and C
  // on the disk, only B→C and A→B remain, in that order. Without a match all steps are tried, and
  // merging decides.
  const next = hasLeft("after")(steps.at(-1)) ? -1 : steps.findLastIndex(hasLeft("before"));
  return (next < 0 ? steps : steps.slice(0, next)).reverse();
}

const DELETED: Outcome = { action: "delete", reason: "restored-verbatim" };

/** `bytes` go with a version that the repository need not hold. */
async function reverse(
  step: FileStep<Version>,
  current: Version,
  bytes: Buffer | undefined,
  tools: Reversing,
): Promise<Outcome | { version: Version; bytes?: Buffer }> {
  // Comes before the ordinary rules, since those would put back the former version whole and drop
  // what was written in between.
  const shared =
    step.isShared && current && !isLink(current) ? await reverseShared(step, current, bytes, tools) : undefined;
  if (shared) return shared;
  const { before, after } = step;
  const { scratch, sizes } = tools;
  if (before && !sizes.has(before.sha)) return skip("boundary-unreadable", "读取恢复内容失败");
  // Gone although the step left a file: somebody deleted it, and it stays deleted. If the step
  // deleted it, `before` comes back; if the step created it, `before` is null and it stays absent.
  if (!current) return before && after ? keep("deleted-after-turn") : { version: before };
  // A created file is deleted only if its content is still exactly what the step left.
  if (!before) return current.sha === after?.sha ? { version: null } : keep("edited-after-turn");
  if (!after) return current.sha === before.sha ? { version: current } : keep("recreated-after-turn");

  // Rights that somebody has set since then stay.
  const mode = current.mode === after.mode ? before.mode : current.mode;
  // The step changed rights only, so later edits of the content stay and need no merge.
  if (before.sha === after.sha) return { version: { sha: current.sha, mode } };
  if (current.sha === after.sha || current.sha === before.sha) return { version: { sha: before.sha, mode } };

  if ([current, before, after].some(isLink)) return keep("conflict-kept-current", "重合区域冲突，保留当前内容");
  if (!sizes.has(after.sha)) return keep("merge-unavailable", "缺少合并输入");
  const inputs = [current.sha, after.sha, before.sha] as const;
  // A current id without a size is either edited on the disk or the result of an earlier merge,
  // and in both cases its bytes are in hand.
  const lengths = inputs.map((sha) => sizes.get(sha) ?? bytes!.length);
  if (Math.max(...lengths) > MAX_MERGE_BYTES) return keep("merge-unavailable", "文件超过合并上限");
  if (bytes) scratch.put(bytes);
  await scratch.extract(inputs);
  const [now, common, wanted] = inputs.map((sha) => scratch.read(sha)) as [Buffer, Buffer, Buffer];
  if ([now, common, wanted].some((text) => text.includes(0))) return keep("merge-unavailable", "二进制文件");
  const merged = mergeTexts(common, now, wanted);
  if (!merged) return keep("conflict-kept-current", "重合区域冲突，保留当前内容");
  return { version: { sha: blobIdOf(merged), mode }, bytes: merged };
}

function writtenOutside(records: readonly TurnAttribution[]): PlannedFile[] {
  const outside = records
    .flatMap((record) => record.unchangedEvidence)
    .filter(({ reason }) => reason === "outside-roots");
  // Several turns may have written to the same path; it is listed once. Without a root, the
  // absolute path also serves as the relative one.
  return [...new Set(outside.map(({ absolutePath }) => absolutePath))].map((path) => ({
    entry: { path, rootId: "", relativePath: path, ...skip("outside-roots", "不在工作区或附加目录内，没有快照") },
  }));
}
