/**
 * What a restore must leave because the person's own words would be nowhere else: a file that stays can hold up those that
 * need its place, those that were moved out of it, and the copies of what it held.
 */
import { lstatSync } from "node:fs";
import { resolve } from "node:path";
import { onDisk } from "../files";
import { allStepsOf, keep, MOVED_HERE, type ChangedFiles, type PlannedFile } from "./planned-file";
import type { TurnFileChange } from "./records";
import type { PlanningTools } from "./restore-plan";
import { readContent } from "./root-watch";
import { holdsAllOf } from "./shared-text";

export async function withoutLosses(
  planned: readonly PlannedFile[],
  files: ChangedFiles,
  tools: PlanningTools,
): Promise<PlannedFile[]> {
  const removed = new Set(planned.flatMap(({ entry }) => (entry.action === "delete" ? [entry.path] : [])));
  const works = new Map(planned.map(({ entry, work }) => [entry.path, work]));

  async function willHold(path: string, sha: string): Promise<boolean> {
    const work = works.get(path);
    if (work?.wanted?.sha === sha) return true;
    const wanted = work?.wanted && [work.wanted.sha];
    await tools.scratch.extract([sha, ...(wanted ?? [])]);
    const held = work ? wanted && tools.scratch.read(wanted[0]!) : contentAt(path, tools);
    return held ? holdsAllOf(held, tools.scratch.read(sha)) : false;
  }

  /** Contents that were moved away, and that their old place will not hold again after the restore. */
  const lastCopies = new Set<string>();
  for (const { entry, work } of planned) {
    if (work ? !work.isPartial : entry.reason === "already-restored") continue;
    for (const { before, after } of files.get(entry.path)!.changes.flatMap(allStepsOf)) {
      if (!after && before && !(await willHold(entry.path, before.sha).catch(() => false))) lastCopies.add(before.sha);
    }
  }
  const comingBack = new Set(planned.flatMap(({ work }) => work?.wanted?.sha ?? []));
  const agentsOwn = new Set([...files.values()].flatMap(({ changes }) => writtenIn(changes)));

  async function check(file: PlannedFile): Promise<PlannedFile> {
    const { entry, work } = file;
    if (!work) return file;
    if (work.obstacle?.files.some((path) => !removed.has(path))) {
      return { entry: { ...entry, ...keep("current-unreadable", work.obstacle.detail) } };
    }
    if (!work.found) return file;
    const { rootPath = "", changes } = files.get(entry.path)!;
    const copy = changes.findLast(({ copyOf }) => copyOf)?.copyOf;
    const isLastCopy =
      changes.flatMap(allStepsOf).some(({ after }) => after && lastCopies.has(after.sha)) ||
      // A version that is no longer kept cannot be compared.
      (copy &&
        !agentsOwn.has(copy.sha) &&
        !comingBack.has(copy.sha) &&
        !hasBroughtIn(files.get(resolve(rootPath, copy.path))?.changes, copy.sha) &&
        !(await willHold(resolve(rootPath, copy.path), copy.sha).catch(() => false)));
    return isLastCopy ? { entry: { ...entry, ...keep("preexisting-file", MOVED_HERE) } } : file;
  }
  const next: PlannedFile[] = [];
  for (const file of planned) next.push(await check(file));
  return next.every((file, place) => file === planned[place]) ? next : withoutLosses(next, files, tools);
}

/** What the agent has written itself. A command may also have got it from the person, or from git. */
function writtenIn(changes: readonly TurnFileChange[]): string[] {
  const { status, evidenceSource, isMadeAnew } = changes[0]!;
  const isNew = status === "added" && (evidenceSource !== "bash" || isMadeAnew);
  return isNew ? changes.flatMap(allStepsOf).flatMap(({ after }) => after?.sha ?? []) : [];
}

/** Whether a file has got this content only by these changes, and from no other file. */
function hasBroughtIn(changes: readonly TurnFileChange[] = [], sha: string): boolean {
  const isNew = changes.some(({ steps = [] }) => steps.some(({ after }) => after?.sha === sha));
  const wasThere = changes.flatMap(allStepsOf).some(({ before }) => before?.sha === sha);
  return isNew && !wasThere && !changes.some(({ copyOf }) => copyOf?.sha === sha);
}

function contentAt(path: string, { limits }: PlanningTools): Buffer | undefined {
  const found = lstatSync(onDisk(path), { throwIfNoEntry: false });
  return found && readContent(path, found, limits)?.bytes;
}
