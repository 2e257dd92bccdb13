/** What a session's agent has made of files, as these lie there now. */
import { lstatSync, type Stats } from "node:fs";
import { posix } from "node:path";
import type { AgentFileChange } from "@riziro/shared/messages";
import type { TurnAttribution } from "./records";
import { isRepositoryName } from "./walk";

/** Null when the file was not there, undefined when nobody has kept what was in it. */
type Content = string | null | undefined;

const birthOf = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.birthtimeMs ?? 0;

/**
 * Over all turns, oldest first. Left out is what is gone or is again as it was: the agent may have taken it back, and so
 * may the person, with or without a rewind. What a command may have made counts as the agent's. `contentAt` tells what is
 * in a file now, if that can be held.
 */
export function changesOf(
  turns: readonly TurnAttribution[],
  contentAt: (path: string, stats: Stats) => string | undefined,
): AgentFileChange[] {
  const touched = new Map<string, { before: Content; at: number; isByCommand: boolean }>();
  for (const { changes, unchangedEvidence, startedAt, endedAt } of turns) {
    function add(path: string, before: Content, isByCommand: boolean): void {
      const known = touched.get(path);
      const isStillByCommand = isByCommand && known?.isByCommand !== false;
      touched.set(path, { before: known ? known.before : before, at: endedAt, isByCommand: isStillByCommand });
    }
    for (const change of changes) {
      const { absolutePath, path, status, attribution, doubtfulSeq, evidenceSource = "bash" } = change;
      if (attribution === "unconfirmed" && !doubtfulSeq) continue;
      if (isRepositoryName(posix.basename(path))) continue;
      const [first] = change.stepsWithDoubtful ?? change.steps ?? [];
      const before = first ? (first.before?.sha ?? null) : status === "added" ? null : undefined;
      add(absolutePath, before, evidenceSource === "bash");
    }
    for (const { absolutePath, reason } of unchangedEvidence) {
      if (reason === "outside-roots") add(absolutePath, birthOf(absolutePath) >= startedAt ? null : undefined, false);
    }
  }

  return [...touched].flatMap(([path, { before, at, isByCommand }]) => {
    const stats = lstatSync(path, { throwIfNoEntry: false });
    if (!stats?.isFile()) return [];
    if (before && contentAt(path, stats) === before) return [];
    return { path, kind: before === null ? "created" : "edited", at, ...(isByCommand && { isByCommand }) };
  });
}
