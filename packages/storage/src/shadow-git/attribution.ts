/**
 * Which of the changes that were seen during a turn are the agent's: those that came while a call of it ran, unless
 * something speaks for another hand. The disk does not tell who wrote, so these are left to the person to decide.
 */
import { dirname, join } from "node:path";
import { folded, isWithin } from "../files";
import { isDocument, writes, type CommandWords } from "./command-words";
import { pathInside } from "./layout";
import { isOpenMark } from "./open-marks";
import { MOVED_IN, type EvidenceSource, type FileStep, type FileVersion, type SeenChange } from "./records";
import type { ShadowCaptureRoot, TurnAttribution, TurnFileChange } from "./records";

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
  /** How much its command had written by which time, where the system tells. */
  written?: { at: number; bytes: number }[];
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
  /** The session's own folder, which lies among those of the others, and the one file in it that the host writes. */
  workDir: string;
  errorsLogPath: string;
}

/** Some disks know only every other second. */
export const DISK_TICK_MS = 2000;
/** The disk's clock may be so far behind. */
const CLOCK_MS = 20;
/** So long after a command began, a file that changes on its own may have been saved by the person: "npm test". */
const LATE_MS = 10_000;
/** So soon comes what a command does at once: "sed -i". */
const AT_ONCE_MS = 2000;
const TWICE_MS = 500;
/** A person saves no more files within a second. */
export const MOST_SAVED = 2;
/** Who has written nothing may have had many files written by a program that was there before, such as Docker. */
const MOST_FOREIGN = 8;

interface ClaimedChange extends SeenChange {
  absolutePath: string;
  /** The calls that have made it. */
  makers: readonly WritingCall[];
  /** Or else those that may have. */
  suspects: readonly WritingCall[];
}

export function attributeTurn(evidence: TurnEvidence): Pick<TurnAttribution, "changes" | "unchangedEvidence"> {
  const all = evidence.sightings.flatMap(({ changes }) => changes);
  const isAlone = lonelinessIn(all);
  const isOneOfFew = lonelinessIn(all, MOST_FOREIGN);
  const inHand = filesInHand(evidence);
  const heardInHand = new Set(evidence.inHand);
  /** Who writes each file twice does so at once. */
  const isOvertakenByMany = ({ changedAt = 0, ...change }: SeenChange, { at }: { at?: number }) =>
    (at === undefined || at > changedAt + TWICE_MS) && !isAlone({ ...change, changedAt: at ?? 0 });
  const isShared = (change: SeenChange) => inHand.has(keyOf(change));
  const isInHand = (change: SeenChange, path: string) => isShared(change) || heardInHand.has(path);
  const seen = evidence.sightings.flatMap((sighting) =>
    claimAll(sighting, evidence, { isAlone, isOneOfFew, isInHand, isShared, isOvertakenByMany }),
  );
  const histories = Map.groupBy(seen, ({ absolutePath }) => absolutePath);
  const changes = new Map([...histories].map(([path, history]) => [path, changeOf(history)]));
  const changed = new Set([...changes].flatMap(([path, change]) => (change ? folded(path) : [])));

  const unchangedEvidence: TurnAttribution["unchangedEvidence"] = [];
  for (const { seq, toolName, source, file, hasFailed } of evidence.calls) {
    if (!file || hasFailed || changed.has(folded(file.absolutePath))) continue;
    const { absolutePath, place } = file;
    // Plans and notes in a project's hidden folder are no work that a person would take back.
    if (!place?.isCovered && pathInside(evidence.workDir, absolutePath)) continue;
    if (place && !place.isCovered) {
      const proof = { attribution: "confirmed" as const, evidenceSeq: [seq], evidenceSource: source };
      const where = { rootId: place.rootId, path: place.path, absolutePath };
      changes.set(absolutePath, { ...where, status: "modified", ...proof, captureSkipped: "excluded" });
    } else {
      const reason = place ? "no-net-change" : "outside-roots";
      unchangedEvidence.push({ path: absolutePath, absolutePath, seq, toolName, reason });
    }
  }
  const inOrder = [...changes.keys()].sort().flatMap((path) => changes.get(path) ?? []);
  return { changes: inOrder, unchangedEvidence };
}

interface Signs {
  isAlone(change: SeenChange): boolean;
  isOneOfFew(change: SeenChange): boolean;
  isInHand(change: SeenChange, path: string): boolean;
  isShared(change: SeenChange): boolean;
  isOvertakenByMany(change: SeenChange, overtaken: { at?: number }): boolean;
}

function claimAll(
  { changes, during, elsewhere }: Sighting,
  evidence: TurnEvidence,
  { isAlone, isOneOfFew, isInHand, isShared, isOvertakenByMany }: Signs,
): ClaimedChange[] {
  const left = new Set(changes.flatMap(({ before, after }) => (after ? [] : (shaOf(before) ?? []))));
  const claimed = changes.flatMap((change): ClaimedChange[] => {
    const rootPath = evidence.roots.find(({ rootId }) => rootId === change.rootId)?.rootPath;
    if (!rootPath) return [];
    const absolutePath = join(rootPath, change.path);
    const own = during.filter((call) => mayHaveMade(call, change, absolutePath));
    const isNamed = isAimedAt(own, absolutePath) || own.some((call) => names(call, absolutePath));
    if (!isNamed && !concerns(evidence, absolutePath)) return [];
    const others = elsewhere.filter((call) => mayHaveMade(call, change, absolutePath));
    const { overtaken, isAged } = change;
    const hasMoved = !change.before && left.has(shaOf(change.after) ?? "");
    const signs = {
      isAlone: isAlone(change),
      isWrittenAlone: !hasMoved && (overtaken !== undefined || isAged === true || isOneOfFew(change)),
      isInHand: isInHand(change, absolutePath),
      isOvertakenByMany: overtaken !== undefined && isOvertakenByMany(change, overtaken),
    };
    const whose = judge({ ...change, ...signs, absolutePath }, own, others);
    const isTakenIn = own.some(({ hasTaken }) => hasTaken) && !left.has(shaOf(change.after) ?? "");
    return [
      {
        ...change,
        ...(isTakenIn && change.after && (!change.before || change.isAged) && { before: { skipped: MOVED_IN } }),
        ...(isShared(change) && own.every(({ file }) => !file) && { isShared: true }),
        absolutePath,
        makers: whose === "the agent's" ? own : [],
        suspects: whose === "doubtful" ? own : [],
      },
    ];
  });

  // The two halves of a move belong together: with only the new name taken back, the file would be gone.
  const arrivals = new Map(claimed.flatMap((change) => (change.before ? [] : [[shaOf(change.after), change]])));
  return claimed.map((change) => {
    const { makers = [], suspects = [] } = (!change.after && arrivals.get(shaOf(change.before))) || {};
    return makers.length + suspects.length > 0 ? { ...change, makers, suspects } : change;
  });
}

interface Judged extends SeenChange {
  absolutePath: string;
  isAlone: boolean;
  /** Neither moved there, nor with many others, unless these have earlier times, as from a sync program. */
  isWrittenAlone: boolean;
  isInHand: boolean;
  isOvertakenByMany: boolean;
}

function judge(
  change: Judged,
  own: readonly WritingCall[],
  others: readonly WritingCall[],
): "the agent's" | "doubtful" | "another's" {
  const { absolutePath } = change;
  if (own.length === 0 || isOpenMark(change.path)) return "another's";
  if (isAimedAt(own, absolutePath)) return isAimedAt(others, absolutePath) ? "doubtful" : "the agent's";
  if (isAimedAt(others, absolutePath)) return "another's";
  const isWritten = own.some(({ command }) => command && writes(command, change.path));
  if (!isWritten && isByHand(change, own)) return "doubtful";
  const rivals = others.filter(({ isInBackground }) => !isInBackground);
  const isNamedBy = (calls: readonly WritingCall[]) => calls.some((call) => names(call, absolutePath));
  return rivals.length === 0 || (isNamedBy(own) && !isNamedBy(rivals)) ? "the agent's" : "doubtful";
}

const names = ({ command }: WritingCall, file: string) => command?.paths.some((path) => isWithin(path, file)) === true;

/** What speaks for a person, or a program of theirs. */
function isByHand(change: Judged, own: readonly WritingCall[]): boolean {
  const isInBackground = own.every((call) => call.isInBackground);
  // Whatever is taken away can come back without harm.
  if (!change.after && !isInBackground) return false;
  if ((change.isOpen && isDocument(change.path)) || own.every(({ file }) => file)) return true;
  if (change.isByGit && !own.some(({ command }) => command?.line.includes("git"))) return true;
  if (change.isWrittenAlone && own.every((call) => hasNotWritten(call, change))) return true;
  // What a command changes together with many others, it has not saved on its own before.
  if (change.before && change.isOvertakenByMany) return true;
  const isAfter = (ms: number) => own.every(({ startedAt }) => isLongAfter(startedAt, change, ms));
  const isInHand = change.isInHand || change.isOpen === true;
  // Beside a server the person goes on working, and of a new file there is no earlier version to go back to.
  if (isInBackground && change.isAlone && !change.before) return true;
  if (isAfter(LATE_MS)) return isInBackground || change.isAlone || isInHand;
  return change.isAlone && isInHand && isAfter(AT_ONCE_MS);
}

/** Copies and moved files need not be written, and what linkers make is written past the system's count. */
function hasNotWritten({ written = [] }: WritingCall, change: Judged): boolean {
  const { changedAt = 0, writtenAt = changedAt, size = 0, copyOf, after } = change;
  if (copyOf || !after || !("sha" in after) || after.mode & 0o100 || shaOf(change.before) === after.sha) return false;
  const before = written.findLast(({ at }) => at < Math.min(writtenAt, changedAt) - CLOCK_MS);
  const then = written.find(({ at }) => at > changedAt + CLOCK_MS);
  return before !== undefined && then !== undefined && then.bytes >= before.bytes && then.bytes - before.bytes < size;
}

const keyOf = ({ rootId, path }: SeenChange) => `${rootId}/${path}`;

/** Files in which the person writes during the turn: they also change when no call runs, and not with many others. */
function filesInHand({ sightings }: TurnEvidence): ReadonlySet<string> {
  const isQuiet = ({ during, elsewhere }: Sighting) => during.length + elsewhere.length === 0;
  const changes = sightings.filter(isQuiet).flatMap((sighting) => sighting.changes);
  return new Set(changes.filter(lonelinessIn(changes)).map(keyOf));
}

/** A program mostly changes many files at once. */
function lonelinessIn(changes: readonly SeenChange[], most = MOST_SAVED): (change: SeenChange) => boolean {
  const secondOf = ({ changedAt = 0 }: SeenChange) => Math.floor(changedAt / 1000);
  const files = new Map([...Map.groupBy(changes, secondOf)].map(([at, all]) => [at, new Set(all.map(keyOf))]));
  return (change) => {
    const at = secondOf(change);
    return new Set([at - 1, at, at + 1].flatMap((second) => [...(files.get(second) ?? [])])).size <= most;
  };
}

/** The files of other sessions and of the host count only where a call names them. */
function concerns({ workDir, errorsLogPath }: TurnEvidence, path: string): boolean {
  if (pathInside(workDir, path) !== undefined) return path !== errorsLogPath;
  return pathInside(dirname(workDir), path) === undefined;
}

/** Other workspaces have other names for their roots. A file tool may have failed just because the person has saved. */
const isAimedAt = (calls: readonly WritingCall[], path: string) =>
  calls.some((call) => !call.hasFailed && isOfFile(call, path));
const isOfFile = ({ file }: WritingCall, path: string) =>
  file !== undefined && isWithin(folded(file.absolutePath), folded(path));

/**
 * Disks of other machines have clocks of their own, and this one's may be set. A change that would have come before the
 * call, or after it was seen, may have come at the end.
 */
function isLongAfter(startedAt: number, change: SeenChange, ms: number): boolean {
  const { changedAt = startedAt, seenAt = changedAt } = change;
  const isPossible = changedAt > startedAt - DISK_TICK_MS && changedAt <= seenAt + 1;
  return (isPossible ? changedAt : seenAt) > startedAt + ms;
}

/** The look after a call may have had to wait its turn. */
function mayHaveMade(call: WritingCall, change: SeenChange, path: string): boolean {
  const { file, startedAt, endedAt = Infinity } = call;
  const { changedAt = 0, seenAt = Infinity } = change;
  // A call that ends before it begins has lived through a change of the clock.
  if (startedAt >= seenAt && endedAt >= startedAt) return false;
  if (file) return isOfFile(call, path);
  return changedAt <= endedAt + 1 || changedAt > seenAt + 1;
}

/** `history` is all that was seen of one file. Undefined when nothing is left of it. */
function changeOf(history: readonly ClaimedChange[]): TurnFileChange | undefined {
  const steps = joined(history.filter(({ makers }) => makers.length > 0));
  const [first, last] = [history[0]!, history.at(-1)!];
  if (steps.length === 0 && isSame(first.before, last.after)) return undefined;

  const { rootId, path, absolutePath } = first;
  const preexisting = skipOf(first.before) === MOVED_IN;
  const status = !last.after ? "deleted" : !first.before || preexisting ? "added" : "modified";
  // A file tool writes what the agent says, whoever has the same.
  const copy = history.findLast(({ copyOf, makers }) => copyOf && !makers.some(({ file }) => file));
  const change = {
    rootId,
    path,
    absolutePath,
    status,
    ...(copy && { copyOf: { path: copy.copyOf!, sha: shaOf(copy.after)! } }),
    ...(first.newFolder && { newFolder: first.newFolder }),
    ...doubtOf(history),
  } as const;
  if (steps.length === 0) return { ...change, attribution: "unconfirmed", evidenceSeq: [] };

  const calls = [...new Set(history.flatMap(({ makers }) => makers))];
  const evidenceSource = (calls.find(({ file }) => file) ?? calls[0]!).source;
  const confirmed = {
    ...change,
    attribution: "confirmed" as const,
    evidenceSeq: calls.map(({ seq }) => seq),
    evidenceSource,
  };
  const skipped = firstSkipOf(steps);
  if (skipped === MOVED_IN) return { ...confirmed, preexisting: true };
  if (skipped) return { ...confirmed, captureSkipped: skipped };
  return { ...confirmed, steps: steps as HeldSteps };
}

type HeldSteps = NonNullable<TurnFileChange["steps"]>;

function doubtOf(history: readonly ClaimedChange[]): Pick<TurnFileChange, "doubtfulSeq" | "stepsWithDoubtful"> {
  const suspects = new Set(history.flatMap((change) => change.suspects));
  if (suspects.size === 0) return {};
  const steps = joined(history.filter(({ makers, suspects }) => makers.length + suspects.length > 0));
  return {
    doubtfulSeq: [...suspects].map(({ seq }) => seq),
    ...(!firstSkipOf(steps) && { stepsWithDoubtful: steps as HeldSteps }),
  };
}

const firstSkipOf = (steps: readonly FileStep[]) =>
  steps.flatMap(({ before, after }) => skipOf(before) ?? skipOf(after) ?? [])[0];

/** Steps that follow on from each other are one. */
function joined(changes: readonly SeenChange[]) {
  const steps: FileStep[] = [];
  for (const { before, after, isShared } of changes) {
    const previous = steps.at(-1);
    if (previous && isSame(previous.after, before) && previous.isShared === isShared) previous.after = after;
    else steps.push({ before, after, ...(isShared && { isShared }) });
  }
  return steps.filter(({ before, after }) => !isSame(before, after));
}

const shaOf = (version: FileVersion) => (version && "sha" in version ? version.sha : undefined);
const skipOf = (version: FileVersion) => (version && "skipped" in version ? version.skipped : undefined);

/** Of two versions that we do not hold, nobody can say that. */
function isSame(one: FileVersion, other: FileVersion): boolean {
  if (!one || !other) return one === other;
  return "sha" in one && "sha" in other && one.sha === other.sha && one.mode === other.mode;
}
