/**
 * Which of the changes that were seen during a turn are the agent's: those that a call names. The disk does not tell who
 * wrote, so what else changes while a command runs is doubtful, and left to the person to decide.
 */
import { dirname, join, posix } from "node:path";
import { folded } from "../files";
import { isDocument, speaksOf } from "./code-files";
import { withSlashes, type CommandEffects } from "./command-effects";
import { pathInside } from "./layout";
import { MOVED_IN, type EvidenceSource, type FileStep, type FileVersion, type SeenChange } from "./records";
import type { ShadowCaptureRoot, TurnAttribution, TurnFileChange } from "./records";

/** Where a tool's path leads. */
export interface LocatedFile {
  absolutePath: string;
  /** Absent outside all roots. */
  place?: { rootId: string; path: string; isCovered: boolean };
}

/** A tool call that may write. */
export interface WritingCall {
  seq: number;
  toolName: string;
  source: EvidenceSource;
  /** What a file tool writes. */
  file?: LocatedFile | undefined;
  command?: CommandEffects | undefined;
  /** What the code that the command runs speaks of. */
  codeFiles?: readonly string[];
  startedAt: number;
  endedAt?: number;
  hasFailed?: boolean;
}

/** What one look has found. */
export interface Sighting {
  changes: readonly SeenChange[];
  /** The turn's calls that have run since the look before. */
  during: readonly WritingCall[];
  /** Those of other sessions. */
  elsewhere: readonly WritingCall[];
  /** A rewind has just written files. */
  followsRewind: boolean;
}

export interface TurnEvidence {
  roots: readonly ShadowCaptureRoot[];
  calls: readonly WritingCall[];
  sightings: readonly Sighting[];
  /** The session's own folder, which lies among those of the others, and the one file in it that the host writes. */
  workDir: string;
  errorsLogPath: string;
}

/** Some disks know only every other second. */
export const DISK_TICK_MS = 2000;
/** So long after a command began, the person may have saved a file that it wrote at once: "sed -i … a.ts; npm test". */
const LATE_MS = 10_000;

interface ClaimedChange extends SeenChange {
  absolutePath: string;
  /** The call that names it. */
  claim: WritingCall | undefined;
  /** Or else the calls that may have made it. */
  suspects: readonly WritingCall[];
  /** One of them speaks of the file, or nobody else can have changed it, and no other session was at work. */
  isLikely?: boolean;
}

export function attributeTurn(evidence: TurnEvidence): Pick<TurnAttribution, "changes" | "unchangedEvidence"> {
  const seen = evidence.sightings.flatMap((sighting) => claimAll(sighting, evidence));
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

function claimAll({ changes, during, elsewhere, followsRewind }: Sighting, evidence: TurnEvidence): ClaimedChange[] {
  const departed = new Set(changes.flatMap(({ before, after }) => (after ? [] : (shaOf(before) ?? []))));
  const isNew = ({ before, after }: SeenChange) => !before && !departed.has(shaOf(after) ?? "");
  const claimed = withMovedIn(changes, during, evidence).flatMap((change): ClaimedChange[] => {
    const rootPath = evidence.roots.find(({ rootId }) => rootId === change.rootId)?.rootPath;
    if (!rootPath) return [];
    const absolutePath = join(rootPath, change.path);
    // One that ends before it begins has lived through a change of the clock.
    const hadBegun = ({ startedAt, endedAt = startedAt }: WritingCall) =>
      startedAt < (change.seenAt ?? Infinity) || endedAt < startedAt;
    const naming = during.filter((call) => hadBegun(call) && names(call, change, rootPath));
    // What a command cannot have written is another's, and of what two may have written nobody knows whose it is.
    const others = elsewhere.filter((call) => names(call, change, rootPath) && hasSaid(call, change) !== false);
    const claim = naming.find((call) => call.file || (hasSaid(call, change) ?? others.length === 0));
    const isTheirs = others.some((call) => naming.length === 0 || call.file || hasSaid(call, change));
    if (!claim && !concerns(evidence, absolutePath)) return [];
    // "cp ../x . && rm ../x": what it has made may be the only copy of what it has taken away.
    if (claim && isNew(change) && takesFromOutside(claim, evidence)) {
      return [{ ...change, absolutePath, claim: undefined, suspects: [claim] }];
    }
    const isExplained = claim || followsRewind || isTheirs;
    const suspects = isExplained
      ? []
      : during.filter((call) => hadBegun(call) && mayHaveMade(call, change, absolutePath));
    const isLikely =
      suspects.some((call) => isLikelyFrom(call, change, rootPath)) &&
      !elsewhere.some((call) => mayHaveMade(call, change, absolutePath));
    return [{ ...change, absolutePath, claim, suspects, isLikely }];
  });

  // The two halves of a move belong together: with only the new name taken back, the file would be gone.
  const arrivals = new Map(
    claimed.flatMap(({ before, after, claim }) => (!before && claim ? [[shaOf(after), claim]] : [])),
  );
  for (const change of claimed) {
    if (!change.after && shaOf(change.before)) change.claim ??= arrivals.get(shaOf(change.before));
  }
  return claimed;
}

const isOutside = (path: string, { roots }: TurnEvidence) =>
  !path || roots.every(({ rootPath }) => pathInside(rootPath, path) === undefined);

const takesFromOutside = ({ command }: WritingCall, evidence: TurnEvidence) =>
  command && [...command.movedPaths, ...command.removedPaths].some((path) => isOutside(path, evidence));

/** What is moved here from another disk, or over a file, looks like new work but for its date. It is the only copy. */
function withMovedIn(changes: readonly SeenChange[], during: readonly WritingCall[], evidence: TurnEvidence) {
  if (!during.some(({ command }) => command?.movedPaths.some((path) => isOutside(path, evidence)))) return changes;
  const departed = new Set(changes.map(({ before }) => shaOf(before)));
  return changes.map((change) =>
    change.isAged && !departed.has(shaOf(change.after) ?? "") ? { ...change, before: { skipped: MOVED_IN } } : change,
  );
}

/** The files of other sessions and of the host count only where a call names them. */
function concerns({ workDir, errorsLogPath }: TurnEvidence, path: string): boolean {
  if (pathInside(workDir, path) !== undefined) return path !== errorsLogPath;
  return pathInside(dirname(workDir), path) === undefined;
}

/** Other workspaces have other names for their roots. */
const isAimedAt = ({ file }: WritingCall, path: string) =>
  file !== undefined && folded(file.absolutePath) === folded(path);

function names(call: WritingCall, change: SeenChange, rootPath: string): boolean {
  const { command, hasFailed, startedAt } = call;
  // A file tool may have failed just because the person has saved that file.
  if (!command) return !hasFailed && isAimedAt(call, join(rootPath, change.path));
  const isAmong = (patterns: readonly RegExp[], path: string) => {
    const absolutePath = withSlashes(join(rootPath, path));
    return patterns.some((pattern) => pattern.test(absolutePath));
  };
  if (change.before && change.after) {
    const isSure = !command.isOpenEnded || !isLate(startedAt, change);
    // However long that took, nobody else's words are in it.
    const isItsText = () => isAmong(command.printedInto, change.path) && isSaidIn(command, change);
    return isAmong(command.targets, change.path) && (isSure || isItsText());
  }
  if (isAmong(command.targets, change.path)) return true;
  const folders = foldersAround(change.path);
  if (!change.after) return folders.some((folder) => isAmong(command.targets, folder));
  // "tests" after a test runner says nothing about a new file there; the name of a new file or folder does.
  const created = [change.path, ...folders.filter(({ length }) => length >= (change.newFolder?.length ?? Infinity))];
  return created.some((path) => isAmong(command.targets, path) || isAmong(command.mentions, path));
}

/** Who converts a document often names only the old file: the new one gets its name, with another ending. */
const CONVERTED = ["csv", "tsv", "txt", "md", "html", "doc", "docx", "xls", "xlsx", "ppt", "pptx", "odt", "ods", "odp"];
const sourcesOf = (path: string) => CONVERTED.map((ending) => path.replace(/[^.]*$/, ending));

/** Weaker than `names`: good enough for a choice that the person sees. */
function isLikelyFrom({ command, codeFiles = [], startedAt }: WritingCall, change: SeenChange, rootPath: string) {
  if (!command) return false;
  if (!isDocument(change.path)) return !isLate(startedAt, change) && speaksOf(codeFiles, change.path);
  // Nobody opens, changes, saves and closes a document in so short a time.
  if (change.isClosed && !isLate(startedAt, change)) return true;
  const paths = [change.path, ...sourcesOf(change.path)].map((path) => withSlashes(join(rootPath, path)));
  return (
    speaksOf(codeFiles, change.path) || command.mentions.some((pattern) => paths.some((path) => pattern.test(path)))
  );
}

/**
 * Disks of other machines have clocks of their own, and this one's may be set. A change that would have come before the
 * call, or after it was seen, may have come at the end.
 */
function isLate(startedAt: number, { changedAt = startedAt, seenAt = changedAt }: SeenChange): boolean {
  const isPossible = changedAt > startedAt - DISK_TICK_MS && changedAt <= seenAt + 1;
  return (isPossible ? changedAt : seenAt) > startedAt + LATE_MS;
}

/** Whether all that a file has got stands in the command. Undefined where that cannot be told. */
function hasSaid({ command }: WritingCall, change: SeenChange): boolean | undefined {
  return command?.isLiteral && change.appended !== undefined ? isSaidIn(command, change) : undefined;
}

function isSaidIn({ line }: CommandEffects, { appended }: SeenChange): boolean {
  const said = lettersOf(line);
  return appended !== undefined && appended.split("\n").every((each) => said.includes(lettersOf(each)));
}

/** As the shell reads them, or nearly. */
const lettersOf = (text: string) => text.replace(/[\s"'\\]+/g, "");

function foldersAround(path: string): string[] {
  const folder = posix.dirname(path);
  return folder === "." ? [] : [folder, ...foldersAround(folder)];
}

/** The look after a command may have had to wait its turn. */
function mayHaveMade(call: WritingCall, change: SeenChange, path: string): boolean {
  const { changedAt = 0, seenAt = Infinity } = change;
  const isBefore = (time: number) => changedAt <= time + 1;
  return call.command ? isBefore(call.endedAt ?? Infinity) || !isBefore(seenAt) : isAimedAt(call, path);
}

/** `history` is all that was seen of one file. Undefined when nothing is left of it. */
function changeOf(history: readonly ClaimedChange[]): TurnFileChange | undefined {
  const steps = joined(history.filter(({ claim }) => claim));
  const [first, last] = [history[0]!, history.at(-1)!];
  if (steps.length === 0 && isSame(first.before, last.after)) return undefined;

  const { rootId, path, absolutePath } = first;
  const preexisting = skipOf(first.before) === MOVED_IN;
  const status = !last.after ? "deleted" : !first.before || preexisting ? "added" : "modified";
  const change = {
    rootId,
    path,
    absolutePath,
    status,
    ...(first.newFolder && { newFolder: first.newFolder }),
    ...doubtOf(history),
  } as const;
  if (steps.length === 0) return { ...change, attribution: "unconfirmed", evidenceSeq: [] };

  const calls = [...new Set(history.flatMap(({ claim }) => claim ?? []))];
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

type Doubt = Pick<TurnFileChange, "doubtfulSeq" | "isLikely" | "stepsWithDoubtful">;

function doubtOf(history: readonly ClaimedChange[]): Doubt {
  const doubtful = history.filter(({ claim, suspects }) => !claim && suspects.length > 0);
  const suspects = new Set(doubtful.flatMap((change) => change.suspects));
  if (suspects.size === 0) return {};
  const steps = joined(history.filter(({ claim, suspects }) => claim || suspects.length > 0));
  return {
    doubtfulSeq: [...suspects].map(({ seq }) => seq),
    ...(doubtful.every(({ isLikely }) => isLikely) && { isLikely: true }),
    ...(!firstSkipOf(steps) && { stepsWithDoubtful: steps as HeldSteps }),
  };
}

const firstSkipOf = (steps: readonly FileStep[]) =>
  steps.flatMap(({ before, after }) => skipOf(before) ?? skipOf(after) ?? [])[0];

/** Steps that follow on from each other are one. */
function joined(changes: readonly SeenChange[]) {
  const steps: FileStep[] = [];
  for (const { before, after } of changes) {
    const previous = steps.at(-1);
    if (previous && isSame(previous.after, before)) previous.after = after;
    else steps.push({ before, after });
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
