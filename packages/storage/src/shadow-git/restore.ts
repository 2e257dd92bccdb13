/** Carries a plan out. Every file is replaced by one rename, and a record says beforehand which files those will be. */
import { randomUUID } from "node:crypto";
import { chmodSync, existsSync, lstatSync, mkdirSync, readFileSync, rmdirSync, rmSync } from "node:fs";
import type { Stats } from "node:fs";
import { basename, dirname, join } from "node:path";
import {
  anySpelling,
  atomicWriteFileSync,
  createFlushedFile,
  diskReason,
  isWithin,
  onDisk,
  readFolderSync,
  renamePatiently,
  isLink,
  makeLink,
  modeOf,
  readLink,
} from "../files";
import type { ShadowPaths } from "./layout";
import { blobIdOf, type ObjectStore } from "./object-store";
import { LAST_COPY, type PlannedFile } from "./planned-file";
import type { ShadowRestoreEntry, ShadowRestoreRecord } from "./records";
import {
  findPlace,
  isUnreadable,
  planRestore,
  revisionText,
  UNREADABLE,
  type PlanningTools,
  type RestoreOrder,
  type Scratch,
} from "./restore-plan";
import { restoreFolders } from "./restore-folders";
import { readContent } from "./read-content";
import { createBreather, DEFAULT_LIMITS, isAbsence, type ShadowWalkLimits } from "./walk";

interface RestorerOptions {
  store: ObjectStore;
  paths: ShadowPaths;
  workspaceId: string;
  limits: ShadowWalkLimits;
  contentAt: PlanningTools["contentAt"];
}

const INTERRUPTED = "进程在回退过程中退出，未确认是否写盘完成";
const NOT_REACHED = "回退在中途被打断，重新回退会接着完成";

/** Beside its target, and short, since the target's own name may be as long as a name can be. */
const temporaryFor = (target: string, restoreId: string) => join(dirname(target), `.riziro-restore-${restoreId}`);

/**
 * Preview and restore share one planning path, so a preview shows the entries that a restore
 * starts from. Between a restore and its settling, the record at restorePath is the only link.
 */
export function createRestorer({ store, paths, workspaceId, limits, contentAt }: RestorerOptions) {
  // There is one record per restorePath. A new restore replaces a pending one too, so an
  // interrupted restore has to be settled before the next begins.
  const writeRecord = (record: ShadowRestoreRecord) => atomicWriteFileSync(paths.restorePath, JSON.stringify(record));

  async function withPlan<Value>(order: RestoreOrder, use: (plan: PlannedFile[], scratch: Scratch) => Promise<Value>) {
    const scratch = store.openScratch();
    try {
      // Without this await, the finally would end the scratch while use is still reading from it.
      return await use(await planRestore(order, { store, scratch, limits, contentAt }), scratch);
    } finally {
      scratch.end();
    }
  }

  return {
    previewRestore: (order: RestoreOrder) => withPlan(order, (plan) => Promise.resolve(plan.map(({ entry }) => entry))),

    /** When it rejects, no file has been touched. */
    restore: (order: RestoreOrder, protectionCommitId: string): Promise<ShadowRestoreEntry[]> =>
      withPlan(order, async (plan, scratch) => {
        // Fetches all wanted content before the record is written or a file changes, so a failure
        // here leaves the workspace as it was. Files with the same content share one sha and are
        // extracted once.
        await scratch.extract([...new Set(plan.flatMap(({ work }) => work?.wanted?.sha ?? []))]);
        // The order must hold at least one record. The first one names the session and turn.
        const { sessionId, turnId } = order.records[0]!;
        const restoreId = randomUUID();
        const heading = { schemaVersion: 1, restoreId, workspaceId, sessionId, turnId, protectionCommitId } as const;
        const record = { ...heading, startedAt: Date.now() };
        const outcomes = () => plan.map(({ entry: { path, action, reason } }) => ({ path, action, reason }));
        // JSON keeps a null but drops an undefined key. So in the record a null wanted means "to
        // be deleted", and a missing one means that there was nothing to carry out.
        const planned = plan.map(({ entry, work }) => ({ entry, ...(work && { wanted: work.wanted }) }));
        writeRecord({ ...record, status: "pending", outcomes: outcomes(), plan: planned });

        // What comes back comes first, so that a renamed file is at no moment under neither of its names.
        const rankOf = ({ work }: PlannedFile) => (work?.obstacle ? 3 : !work?.found ? 0 : work.wanted ? 1 : 2);
        // Content that could not be put back. If a.txt was renamed to b.txt and a.txt cannot be
        // written, b.txt holds the last copy: its foundSha is in this set, and it is kept instead
        // of deleted.
        const notBack = new Set<string>();
        // Obstacles come last because the files inside a folder must be deleted before the folder
        // can make way. Sorting copies the array but not its items, so entries set here also show
        // in plan, which keeps its own order.
        for (const file of plan.toSorted((one, other) => rankOf(one) - rankOf(other))) {
          const { entry, work } = file;
          file.entry = notBack.has(work?.foundSha ?? "")
            ? { ...entry, action: "keep-current", reason: "preexisting-file", detail: LAST_COPY }
            : carryOut(file, scratch, restoreId);
          // Also reached by a file that was itself just kept as a last copy, so that the content
          // it was to receive is protected in turn.
          if (work?.wanted && file.entry.action !== "restore") notBack.add(work.wanted.sha);
        }

        restoreFolders(order.records);
        const count = (action: string) => plan.filter(({ entry }) => entry.action === action).length;
        const counts = {
          restored: count("restore"),
          deleted: count("delete"),
          kept: count("keep-current"),
          skipped: count("skip"),
        };
        // The files are already changed, so a failed write must not turn into a rejection. The
        // record then stays pending, and settling judges each file by what is on the disk.
        try {
          writeRecord({ ...record, status: "completed", completedAt: Date.now(), outcomes: outcomes(), counts });
        } catch (error) {
          console.warn("[Shadow Git] 写入回退记录失败（不影响回退结果）:", error);
        }
        return plan.map(({ entry }) => entry);
      }),

    settleInterruptedRestore: () => settleInterruptedRestore(paths, limits),
  };
}

/**
 * A restore that its thread or its host did not survive: tidies up after it, and answers this once what has become
 * of each file.
 */
export async function settleInterruptedRestore(
  { restorePath }: ShadowPaths,
  limits = DEFAULT_LIMITS,
): Promise<ShadowRestoreEntry[] | undefined> {
  const pending = readPendingRestore(restorePath);
  if (!pending) return undefined;
  const { plan = [], ...record } = pending;
  const { restoreId, sessionId, turnId, outcomes } = record;
  // The temporary name depends only on folder and restoreId, so ten files in one folder give one
  // path to clear.
  for (const path of new Set(outcomes.map(({ path }) => temporaryFor(path, restoreId)))) {
    if (existsSync(onDisk(path))) rmSync(onDisk(path));
  }
  const breathe = createBreather();
  const entries: ShadowRestoreEntry[] = [];
  for (const { entry, wanted } of plan) {
    await breathe();
    if (wanted === undefined) {
      entries.push(entry);
      continue;
    }
    const { path, rootId, relativePath, currentRevision } = entry;
    const now = versionAt(path, limits);
    // The content must match and the revision must have moved. Where only the mode was to change,
    // the sha matches from the start, and only the revision tells whether it happened. For a
    // deletion, both shas are undefined once the file is gone.
    const isDone = now?.sha === wanted?.sha && now?.revision !== currentRevision;
    const unwritten = { action: "keep-current", reason: "write-failed", detail: NOT_REACHED } as const;
    if (isDone) entries.push({ ...entry, afterRevision: now?.revision ?? "absent" });
    else entries.push({ path, rootId, relativePath, ...unwritten });
  }
  // Written last: if this run dies earlier, the record is still pending and is settled again. The
  // plan is left out, and the new status makes later calls answer undefined.
  const settled = { error: INTERRUPTED, ...record, status: "interrupted", completedAt: Date.now() } as const;
  atomicWriteFileSync(restorePath, JSON.stringify(settled satisfies ShadowRestoreRecord));
  console.warn(`[Shadow Git] 检测到未完成回退：${restoreId}（${sessionId}/${turnId}）`);
  return entries;
}

/**
 * Undefined means that nothing is there. A link is hashed by its goal, not by the file it leads
 * to.
 */
function versionAt(path: string, limits: ShadowWalkLimits): { sha: string; revision: string } | undefined {
  try {
    const found = lstatSync(onDisk(path));
    const { stats, bytes } = found.isSymbolicLink()
      ? { stats: found, bytes: readLink(path) }
      : (readContent(path, found, limits) ?? {});
    if (!stats) return undefined;
    if (bytes) return { sha: blobIdOf(bytes), revision: revisionText(bytes, modeOf(stats)) };
  } catch (error) {
    if (isAbsence(error)) return undefined;
  }
  // Something is there but could not be read. Answering undefined would make a deletion look done.
  return { sha: "", revision: "" };
}

/**
 * A missing file, broken JSON and a finished record all count as nothing pending.
 */
function readPendingRestore(path: string): ShadowRestoreRecord | undefined {
  try {
    const record = JSON.parse(readFileSync(path, "utf8")) as ShadowRestoreRecord;
    return record.status === "pending" && Array.isArray(record.outcomes) ? record : undefined;
  } catch {
    return undefined;
  }
}

function carryOut({ entry, work }: PlannedFile, scratch: Scratch, restoreId: string): ShadowRestoreEntry {
  if (!work) return entry;
  if (isUnreadable(work, scratch)) return { ...entry, ...UNREADABLE };
  const { path, rootId, relativePath } = entry;
  const kept = { path, rootId, relativePath, action: "keep-current" } as const;
  const overtaken = { ...kept, reason: "concurrent-modification" } as const;
  // Looks at the disk anew at each call. A file that was absent in the plan and still is counts as
  // unchanged.
  const isAsPlanned = () => {
    const place = findPlace(work.rootPath, relativePath);
    if ("action" in place || place.obstacle) return false;
    // Some disks go on answering for a moment to another spelling of a name that has just been removed.
    return isSameFile(place.found, work.found) || (work.obstacle !== undefined && !isListed(path));
  };
  // Files are carried out one after another without a pause, so those of one folder can share this
  // name.
  const temporary = temporaryFor(path, restoreId);
  try {
    // Has to come before the check, which fails for as long as an obstacle stands there.
    if (work.obstacle) removeEmptyTree(work.rootPath, relativePath);
    if (!isAsPlanned()) return overtaken;
    if (!work.wanted) {
      rmSync(onDisk(path));
      removeEmptiedFolders(dirname(path), work);
      return { ...entry, afterRevision: "absent" };
    }
    mkdirSync(onDisk(dirname(path)), { recursive: true });
    const bytes = scratch.read(work.wanted.sha);
    if (isLink(work.wanted)) makeLink(temporary, bytes);
    else createFlushedFile(temporary, bytes);
    try {
      // chmod follows links and would change the file that the link leads to.
      if (!isLink(work.wanted)) chmodSync(onDisk(temporary), work.wanted.mode);
      // Not every disk takes the mode that it is given.
      const afterRevision = revisionText(bytes, modeOf(lstatSync(onDisk(temporary))));
      // Writing has taken its time.
      if (!isAsPlanned()) return overtaken;
      renamePatiently(temporary, path);
      return { ...entry, afterRevision };
    } finally {
      // After a successful rename nothing is left under this name, which force lets pass. If the
      // file was overtaken or a step failed, this clears the copy.
      rmSync(onDisk(temporary), { force: true });
    }
  } catch (error) {
    return { ...kept, reason: "write-failed", detail: diskReason(error) };
  }
}

const isListed = (path: string) =>
  readFolderSync(dirname(path)).some(({ name }) => anySpelling(name) === anySpelling(basename(path)));

/**
 * Compares identity and metadata, not content. Two absent files are the same; an absent and a
 * present one are not.
 */
const isSameFile = (one: Stats | undefined, other: Stats | undefined) =>
  (["dev", "ino", "size", "mtimeMs", "mode"] as const).every((field) => one?.[field] === other?.[field]);

/** Where a folder stands in a file's place. Throws when it holds anything but folders. */
function removeEmptyTree(rootPath: string, relativePath: string): void {
  const place = findPlace(rootPath, relativePath);
  if ("action" in place || !place.found?.isDirectory()) return;
  for (const { name } of readFolderSync(join(rootPath, relativePath)))
    removeEmptyTree(rootPath, `${relativePath}/${name}`);
  // Works from the inside out. A file further down is passed over, so its folder is not empty and
  // this throws, which carryOut reports as write-failed.
  rmdirSync(onDisk(join(rootPath, relativePath)));
}

/** Removes empty folders that came with the file. Those that commands have made are in records of their own. */
function removeEmptiedFolders(innermost: string, { rootPath, newFolder }: NonNullable<PlannedFile["work"]>): void {
  if (newFolder === undefined) return;
  try {
    // Climbs from the file's folder towards newFolder and no further. The first folder that is not
    // empty ends the climb, and the deletion still counts as done.
    for (let folder = innermost; isWithin(join(rootPath, newFolder), folder); folder = dirname(folder))
      rmdirSync(onDisk(folder));
  } catch {
    // The folder holds something else.
  }
}
