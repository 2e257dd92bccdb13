/** Calls that may have written files, what is known of each, and which of them can have made a change. */
import { folded, isWithin, isLink } from "../files";
import type { CommandWords } from "./command-words";
import type { EvidenceSource, FileVersion, FolderChange, SeenChange, ShadowCaptureRoot } from "./records";

/** Where a tool's path leads. */
export interface LocatedFile {
  absolutePath: string;
  /** Absent outside all roots. */
  place?: { rootId: string; path: string; isCovered: boolean };
}

/** A tool call that may write, or a save of the person's in Riziro. */
export interface WritingCall {
  seq: number;
  toolName: string;
  source: EvidenceSource;
  /** What a file tool writes. */
  file?: LocatedFile | undefined;
  command?: CommandWords | undefined;
  /** How much its command had written at a moment between `askedAt` and `at`, where the system tells. */
  written?: { askedAt?: number; at: number; all: number; toDisk: number }[];
  /** The command goes on while its turn does other things, such as a server. */
  isInBackground?: boolean;
  /** Something outside the roots that it names was gone after it: what it has made may be the only copy of that. */
  hasTaken?: boolean;
  startedAt: number;
  endedAt?: number;
  hasFailed?: boolean;
}

/** What one look has found. */
export interface Sighting {
  changes: readonly SeenChange[];
  folders?: readonly FolderChange[] | undefined;
  /** The turn's calls that have run since the look before. */
  during: readonly WritingCall[];
  /** The calls of other sessions, and the person's. */
  elsewhere: readonly WritingCall[];
}

export interface TurnEvidence {
  roots: readonly ShadowCaptureRoot[];
  calls: readonly WritingCall[];
  sightings: readonly Sighting[];
  /** Files that have changed on their own during the turn, while no call ran. Absolute paths. */
  inHand: readonly string[];
  /** The session's own folder, which lies among those of the others, and what the host writes there. */
  workDir: string;
  ofHost: readonly string[];
}

/** Some disks know only every other second. */
export const DISK_TICK_MS = 2000;
/** The disk's clock may be so far behind. */
const CLOCK_MS = 20;

export const keyOf = ({ rootId, path }: Pick<SeenChange, "rootId" | "path">) => `${rootId}/${path}`;
export const shaOf = (version: FileVersion) => (version && "sha" in version ? version.sha : undefined);

/**
 * Whether a save between a command's end and the look after it may hide what the command has done to the file before,
 * and has perhaps taken out of it.
 */
export const mayBeHidden = ({ command, startedAt }: WritingCall, { before, changedAt, seenAt = 0 }: SeenChange) =>
  command !== undefined && before !== null && changedAt !== undefined && startedAt < seenAt;

/** The look after a call may have had to wait its turn. */
export function mayHaveMade(call: WritingCall, change: SeenChange, path: string): boolean {
  const { file, startedAt, endedAt = Infinity } = call;
  const { changedAt = 0, seenAt = Infinity } = change;
  // A call that ends before it begins has lived through a change of the clock.
  if (startedAt >= seenAt && endedAt >= startedAt) return false;
  if (file) return isOfFile(call, path);
  return changedAt <= endedAt + 1 || changedAt > seenAt + 1;
}

/** Other workspaces have other names for their roots. A file tool may have failed just because the person has saved. */
export const isAimedAt = (calls: readonly WritingCall[], path: string) =>
  calls.some((call) => !call.hasFailed && isOfFile(call, path));
const isOfFile = ({ file }: WritingCall, path: string) =>
  file !== undefined && isWithin(folded(file.absolutePath), folded(path));

/** The more, the closer the command's words come to the file. */
export const closenessOf = ({ command }: WritingCall, file: string) =>
  Math.max(0, ...(command?.places ?? []).map((path) => (isWithin(path, file) ? path.length : 0)));

/** Copies and moved files need not be written, and what linkers make is written past the system's count. */
export const isCounted = ({ copyOf, after, before }: SeenChange, mayBeCopied = true) =>
  !(copyOf && mayBeCopied) &&
  after !== null &&
  "sha" in after &&
  !isLink(after) &&
  !(after.mode & 0o100) &&
  shaOf(before) !== after.sha;

/** How much the command has written when the file was. Undefined when the system does not tell. */
export function writtenMeanwhile(
  { written = [], command }: WritingCall,
  change: SeenChange,
): { all: number; toDisk: number } | undefined {
  const { changedAt = 0, writtenAt = changedAt } = change;
  const before = written.findLast(({ at }) => at < Math.min(writtenAt, changedAt) - CLOCK_MS);
  const then = written.find(({ at, askedAt = at }) => askedAt > changedAt + CLOCK_MS);
  // Two files can also have been saved with the same words, before the command changed them.
  const mayBeCopied = !change.overtaken || command?.worksUncounted !== false;
  if (!isCounted(change, mayBeCopied) || !before || !then || then.all < before.all) return undefined;
  return { all: then.all - before.all, toDisk: then.toDisk - before.toDisk };
}
