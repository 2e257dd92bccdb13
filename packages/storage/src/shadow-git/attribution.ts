/**
 * Which of the changes that were seen during a turn are the agent's: those that came while a call of it ran, unless
 * something speaks for another hand. The disk does not tell who wrote, so these are left to the person to decide.
 */
import { basename, dirname, join } from "node:path";
import { folded, isLink, isWithin } from "../files";
import { handsIn, type Hands } from "./hands";
import { pathInside } from "./layout";
import { MOVED_IN, type FileStep, type FileVersion, type SeenChange } from "./records";
import type { FolderChange, Replacement, TurnAttribution, TurnFileChange } from "./records";
import { closenessOf, isAimedAt, mayBeHidden, mayHaveMade, shaOf, type Sighting } from "./writing-calls";
import type { TurnEvidence, WritingCall } from "./writing-calls";

interface ClaimedChange extends SeenChange {
  absolutePath: string;
  /** The calls that have made it. */
  makers: readonly WritingCall[];
  /** Or else those that may have. */
  suspects: readonly WritingCall[];
  /** The turn's calls that ran then, and whether others did. */
  own: readonly WritingCall[];
  hasRivals: boolean;
  /** Without the others, it would be the agent's. */
  isLikeOwn: boolean;
}

type Attributed = Pick<TurnAttribution, "changes" | "folders" | "meanwhile" | "unchangedEvidence">;

/** Nobody writes more by hand. A program that does has it from elsewhere. */
const MOST_MEANWHILE = 1000;
const MOST_FOLDERS = 1000;

export function attributeTurn(evidence: TurnEvidence): Attributed {
  const hands = handsIn(evidence);
  const seen = undivided(evidence.sightings.flatMap((sighting) => claimAll(sighting, evidence, hands)));
  const histories = Map.groupBy(seen, ({ absolutePath }) => absolutePath);
  const formerPlaceOf = formerPlacesIn(histories);
  const changes = new Map([...histories].map(([path, history]) => [path, changeOf(history, formerPlaceOf(path))]));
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
  const meanwhile = writtenMeanwhile(seen);
  const folders = foldersBy(evidence, seen);
  return {
    changes: inOrder,
    ...(folders.length > 0 && { folders }),
    ...(meanwhile.length > 0 && { meanwhile }),
    unchangedEvidence,
  };
}

/** Whoever is wrong here leaves an empty folder behind, or takes one away. */
function foldersBy({ sightings }: TurnEvidence, seen: readonly ClaimedChange[]): FolderChange[] {
  const made = seen.flatMap(({ rootId, newFolder, makers }) =>
    newFolder && makers.length > 0 ? { rootId, newFolder } : [],
  );
  const outermost = new Set(made.map(({ rootId, newFolder }) => `${rootId}/${newFolder}`));
  const isMade = ({ rootId, path, isNew }: FolderChange) =>
    isNew && path.split("/").some((_, place, names) => outermost.has([rootId, ...names.slice(0, place + 1)].join("/")));
  const changes = sightings.flatMap(({ during, elsewhere, folders = [] }) =>
    elsewhere.length === 0 && during.some(({ command }) => command) ? folders : folders.filter(isMade),
  );
  const first = new Map(changes.toReversed().map((change) => [`${change.rootId}/${change.path}`, change]));
  return [...first.values()].slice(0, MOST_FOLDERS);
}

/** By others, and not moved or copied from what the agent has made. */
function writtenMeanwhile(seen: readonly ClaimedChange[]): Replacement[] {
  const own = new Set<string>();
  const others = new Map<string, Replacement>();
  for (const { before, after, makers, suspects } of seen) {
    const [former, sha] = [shaOf(before), shaOf(after)];
    if (!sha || isLink(after)) continue;
    if (makers.length > 0) own.add(sha);
    else if (suspects.length === 0 && !own.has(sha)) others.set(sha, { sha, ...(former && { former }) });
  }
  return [...others.values()].slice(0, MOST_MEANWHILE);
}

function claimAll({ changes, during, elsewhere }: Sighting, evidence: TurnEvidence, hands: Hands): ClaimedChange[] {
  const left = new Set(changes.flatMap(({ before, after }) => (after ? [] : (shaOf(before) ?? []))));
  const claimed = changes.flatMap((change): ClaimedChange[] => {
    const rootPath = evidence.roots.find(({ rootId }) => rootId === change.rootId)?.rootPath;
    if (!rootPath) return [];
    const absolutePath = join(rootPath, change.path);
    const own = during.filter((call) => mayHaveMade(call, change, absolutePath));
    const isNamed = isAimedAt(own, absolutePath) || own.some((call) => closenessOf(call, absolutePath) > 0);
    if (!isNamed && !concerns(evidence, absolutePath)) return [];
    const others = elsewhere.filter((call) => mayHaveMade(call, change, absolutePath));
    const hasMoved = !change.before && left.has(shaOf(change.after) ?? "");
    const found = { ...change, absolutePath, hasMoved };
    const whose = hands.judge(found, own, others);
    const isTakenIn = own.some(({ hasTaken }) => hasTaken) && !left.has(shaOf(change.after) ?? "");
    return [
      {
        ...change,
        ...(isTakenIn && change.after && (!change.before || change.isAged) && { before: { skipped: MOVED_IN } }),
        ...(hands.isShared(change) && own.every(({ file }) => !file) && { isShared: true }),
        absolutePath,
        makers: whose === "the agent's" ? own : [],
        own,
        hasRivals: others.length > 0,
        isLikeOwn: whose === "the agent's" || hands.judge(found, own, []) === "the agent's",
        suspects: whose === "doubtful" ? own : own.length > 0 ? [] : during.filter((call) => mayBeHidden(call, change)),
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

/**
 * A file that began while a command ran, and that nobody else has opened, is wholly that one's, or wholly in doubt: half of
 * it serves nobody. Where several commands ran, it belongs to the one that has also written it alone.
 */
function undivided(seen: readonly ClaimedChange[]): readonly ClaimedChange[] {
  const settled = new Map<ClaimedChange, ClaimedChange>();
  for (const history of Map.groupBy(seen, ({ absolutePath }) => absolutePath).values()) {
    const [first] = history as [ClaimedChange];
    const isByHand = history.some(({ own, hasRivals, isOpen }) => isOpen ?? (own.length === 0 && !hasRivals));
    // Somebody else has made it, and a command has changed it since.
    const isBegunByHand = !first.isLikeOwn && !history.some(({ hasRivals }) => hasRivals);
    if (history.length === 1 || first.before || first.copyOf || isByHand || isBegunByHand) continue;
    const hasLasted = (call: WritingCall) => history.every(({ own }) => own.length === 0 || own.includes(call));
    const isOfOne = first.own.some((call) => call.command && !call.isInBackground && hasLasted(call));
    if (first.own.length > 0 && !isOfOne) continue;
    const isOurs = first.isLikeOwn && history.some(({ own, hasRivals }) => own.length > 0 && !hasRivals);
    const isTheirs = history.some(({ own }) => own.length === 0);
    if (isOurs && isTheirs) continue;
    const isCertain = isOurs || (!isTheirs && first.makers.length > 0);
    for (const change of history) {
      const [makers, suspects] = isCertain ? [change.own, []] : [[], isTheirs ? [] : change.own];
      settled.set(change, { ...change, makers, suspects });
    }
  }
  return seen.map((change) => settled.get(change) ?? change);
}

/** The files of other sessions and of the host count only where a call names them. */
function concerns({ workDir, ofHost }: TurnEvidence, path: string): boolean {
  if (pathInside(workDir, path) !== undefined) return !ofHost.some((own) => isWithin(own, path));
  return pathInside(dirname(workDir), path) === undefined;
}

/** Where a new file lay before the turn, also when that was changed before the move or after it, or moved twice. */
function formerPlacesIn(histories: ReadonlyMap<string, readonly ClaimedChange[]>) {
  const all = [...histories.values()].flat();
  const departed = Map.groupBy(all, ({ rootId, before, after }) => !after && `${rootId}/${shaOf(before)}`);
  const origins = new Map<string, string>();
  for (const [path, [first]] of histories) {
    const { rootId, before, after } = first!;
    const places = (!before && shaOf(after) && departed.get(`${rootId}/${shaOf(after)}`)) || [];
    const place = places.find(({ absolutePath }) => basename(absolutePath) === basename(path)) ?? places[0];
    if (!place) continue;
    origins.set(path, place.absolutePath);
    places.splice(places.indexOf(place), 1);
  }
  return (path: string): string | undefined => {
    const met = new Set<string>();
    let origin = path;
    while (origins.has(origin) && !met.has(origin)) {
      met.add(origin);
      origin = origins.get(origin)!;
    }
    const first = histories.get(origin)![0]!;
    return origin !== path && first.before ? first.path : undefined;
  };
}

/** `history` is all that was seen of one file. Undefined when nothing is left of it. */
function changeOf(history: readonly ClaimedChange[], movedFrom?: string): TurnFileChange | undefined {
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
    ...(movedFrom && { movedFrom }),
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

const skipOf = (version: FileVersion) => (version && "skipped" in version ? version.skipped : undefined);

/** Whether two versions are known to be the same. Of two that we do not hold, nobody can say that. */
function isSame(one: FileVersion, other: FileVersion): boolean {
  if (!one || !other) return one === other;
  return "sha" in one && "sha" in other && one.sha === other.sha && one.mode === other.mode;
}
