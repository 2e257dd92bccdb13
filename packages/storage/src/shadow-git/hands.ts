/**
 * Whose a change is that came while a command of the agent ran: the agent's, unless something speaks for the person, for a
 * program of theirs, or for another session's command that ran too.
 */
import { extname } from "node:path";
import { isDocument, isProse, writes } from "./command-words";
import { isOpenMark } from "./open-marks";
import type { SeenChange } from "./records";
import {
  closenessOf,
  DISK_TICK_MS,
  isAimedAt,
  isCounted,
  keyOf,
  writtenMeanwhile,
  type Sighting,
  type TurnEvidence,
  type WritingCall,
} from "./writing-calls";

/** So long after a command began, a file that changes on its own may have been saved by the person: "npm test". */
const LATE_MS = 10_000;
/** So soon comes what a command does at once: "sed -i". */
const AT_ONCE_MS = 2000;
/** Who writes each file twice does so within this time. */
const TWICE_MS = 500;
/** Who writes a file piece by piece goes on within this time. */
const PIECE_MS = 100;
/** A person saves no more files within a second. */
export const MOST_SAVED = 2;
/** A program like Docker, which writes what a command has only asked for, writes more files at once. */
const MOST_FOREIGN = 8;
/** So much may a program print meanwhile. */
const BUFFER_BYTES = 4096;
/** A command that lasts so many times longer than another has rather not made what came while both ran. */
const MUCH_LONGER = 3;

interface FoundChange extends SeenChange {
  absolutePath: string;
  /** Another file that held the same has gone. */
  hasMoved: boolean;
}

export type Hands = ReturnType<typeof handsIn>;

export function handsIn({ sightings, inHand }: TurnEvidence) {
  // What file tools write tells nothing of the changes beside it.
  const all = sightings.flatMap(({ changes, during, elsewhere }) => {
    const named = new Set([...during, ...elsewhere].flatMap(({ file }) => (file?.place ? keyOf(file.place) : [])));
    return named.size > 0 ? changes.filter((change) => !named.has(keyOf(change))) : changes;
  });
  const isAlone = lonelinessIn(all);
  const isOneOfFew = lonelinessIn(all, MOST_FOREIGN);
  const lonelinessOf = new Map([...Map.groupBy(all, kindOf)].map(([kind, alike]) => [kind, lonelinessIn(alike)]));
  const hasDoneSuch = habitsIn(sightings);
  const quiet = sightings.filter(({ during, elsewhere }) => during.length + elsewhere.length === 0);
  const changedInQuiet = quiet.flatMap(({ changes }) => changes);
  const savedInQuiet = new Set(changedInQuiet.filter(lonelinessIn(changedInQuiet)).map(keyOf));
  const heardInHand = new Set(inHand);
  // Of the last file, nobody has counted any more what they have written.
  const steadyWriters = new Set(
    sightings.flatMap(({ changes, during }) =>
      during.filter((call) => changes.filter((change) => hasJustWritten(call, change)).length > 1),
    ),
  );

  /** The person writes in the file during the turn: it also changes when no call runs, and not with many others. */
  const isShared = (change: SeenChange) => savedInQuiet.has(keyOf(change));

  /**
   * Whether the person has saved the file before the command changed it together with many others. Where the system
   * counts what a command has written, only that tells: it may well have changed one file, and then formatted them all.
   */
  function isSavedBefore(
    { before, overtaken, changedAt = 0, ...change }: FoundChange,
    own: readonly WritingCall[],
  ): boolean {
    if (!before || !overtaken || own.some(({ written = [] }) => written.length > 1)) return false;
    const { at } = overtaken;
    return (at === undefined || at > changedAt + TWICE_MS) && !isAlone({ ...change, before, changedAt: at ?? 0 });
  }

  /** What speaks for a person, or a program of theirs. */
  function isByHand(change: FoundChange, own: readonly WritingCall[]): boolean {
    const isInBackground = own.every((call) => call.isInBackground);
    // Whatever is taken away can come back without harm.
    if (!change.after && !isInBackground) return false;
    if (own.every((call) => call.command?.mayOnlyRead && closenessOf(call, change.absolutePath) === 0)) return true;
    if ((change.isOpen && isDocument(change.path)) || own.every(({ file }) => file)) return true;
    if (change.isByGit && !own.some(({ command }) => command?.speaksOfGit)) return true;
    if (change.isByGit === "surely") return false;
    const isForeign = change.overtaken !== undefined || change.isAged === true || isOneOfFew(change);
    const mayBeServed = own.some(({ command }) => command?.worksUncounted);
    if (!change.hasMoved && (isForeign || !mayBeServed) && own.every((call) => hasNotWritten(call, change)))
      return true;
    if (isSavedBefore(change, own)) return true;

    const isAfter = (ms: number) => own.every(({ startedAt }) => isLongAfter(startedAt, change, ms));
    const isInHand = isShared(change) || heardInHand.has(change.absolutePath) || change.isOpen === true;
    const isOnItsOwn = isAlone(change);
    const repeats = own.some((call) => call.command?.repeats ?? steadyWriters.has(call));
    // Beside a server the person goes on working, and of a new file there is no earlier version to go back to.
    if (isInBackground && isOnItsOwn && !change.before) return true;
    if (isAfter(LATE_MS)) return isInBackground || isInHand || (isOnItsOwn && !repeats);
    if (!isAfter(AT_ONCE_MS)) return false;
    // The command is busy with other files elsewhere.
    const isNote = change.before !== null && isProse(change.path) && lonelinessOf.get(kindOf(change))!(change);
    return isOnItsOwn ? isInHand : isNote && !repeats;
  }

  /** Whether the first of two commands has made what came while both ran. */
  function isLikelier(call: WritingCall, rival: WritingCall, change: FoundChange): boolean {
    const isOut = change.hasMoved || !isCounted(change) ? cannotMove : (one: WritingCall) => hasOnlySpoken(one, change);
    if (isOut(call) !== isOut(rival)) return isOut(rival);
    const lead = closenessOf(call, change.absolutePath) - closenessOf(rival, change.absolutePath);
    if (lead !== 0) return lead > 0;
    if (hasDoneSuch(rival, change, call)) return false;
    if (hasDoneSuch(call, change, rival)) return true;
    const lengthOf = ({ startedAt, endedAt = change.seenAt ?? Infinity }: WritingCall) => endedAt - startedAt;
    return lengthOf(rival) > MUCH_LONGER * lengthOf(call);
  }

  return {
    isShared,
    /** `own` and `others` are the calls that can have made it. */
    judge(
      change: FoundChange,
      own: readonly WritingCall[],
      others: readonly WritingCall[],
    ): "the agent's" | "doubtful" | "another's" {
      const { absolutePath } = change;
      if (own.length === 0 || isOpenMark(change.path)) return "another's";
      if (isAimedAt(own, absolutePath)) return isAimedAt(others, absolutePath) ? "doubtful" : "the agent's";
      if (isAimedAt(others, absolutePath)) return "another's";
      const isWritten = own
        .filter((call) => !wasIdle(call, change))
        .some(({ command }) => command && writes(command, change.path));
      if (!isWritten && isByHand(change, own)) return "doubtful";
      const rivals = others.filter(({ isInBackground }) => !isInBackground);
      return rivals.every((rival) => own.some((call) => isLikelier(call, rival, change))) ? "the agent's" : "doubtful";
    },
  };
}

/** A command that names a file may write it only later. Documents are often written by a program opened earlier. */
const wasIdle = (call: WritingCall, change: SeenChange) =>
  cannotMove(call) && change.before !== null && !isDocument(change.path) && writtenMeanwhile(call, change)?.all === 0;
/** A command that adds to a file writes less than the file's size, again and again. */
const hasNotWritten = (call: WritingCall, change: SeenChange) =>
  (writtenMeanwhile(call, change)?.all ?? Infinity) < (change.overtaken?.at ? 1 : (change.size ?? 0));
/** Just as much as the file holds: a program that takes its time over each one. */
const hasJustWritten = (call: WritingCall, { size = 0, ...change }: SeenChange) => {
  const { all, toDisk } = writtenMeanwhile(call, change) ?? { all: 0, toDisk: 0 };
  return toDisk > 0 && all >= size && all < size + BUFFER_BYTES;
};
const hasOnlySpoken = (call: WritingCall, change: SeenChange) =>
  hasNotWritten(call, change) || writtenMeanwhile(call, change)?.toDisk === 0;
const cannotMove = ({ command }: WritingCall) => command?.worksUncounted === false;

/** Files with the same ending, below the same folder of the root. */
const kindOf = ({ rootId, path }: SeenChange) => `${rootId}/${path.slice(0, path.indexOf("/") + 1)}:${extname(path)}`;

/**
 * Tells whether a command was at something like this change also while another one did not run: it has made new files of
 * that kind, or was still writing this one.
 */
function habitsIn(sightings: readonly Sighting[]) {
  const made = sightings.flatMap((sighting) =>
    sighting.changes.filter(({ before }) => !before).map((change) => ({ ...change, sighting })),
  );
  const byFile = Map.groupBy(made, keyOf);
  const byKind = new Map(
    [...Map.groupBy(made, kindOf)].map(([kind, alike]) => [kind, new Set(alike.map(({ sighting }) => sighting))]),
  );
  return (call: WritingCall, change: SeenChange, besides: WritingCall): boolean => {
    const isStillWritten = ({ changedAt = 0 }: SeenChange) => Math.abs(changedAt - (change.changedAt ?? 0)) < PIECE_MS;
    const found = change.before
      ? (byFile.get(keyOf(change)) ?? []).filter(isStillWritten).map(({ sighting }) => sighting)
      : [...byKind.get(kindOf(change))!];
    return found.some(({ during, elsewhere }) => {
      const calls = [...during, ...elsewhere];
      return calls.includes(call) && !calls.includes(besides);
    });
  };
}

/** A program mostly changes many files at once. */
function lonelinessIn(changes: readonly SeenChange[], most = MOST_SAVED): (change: SeenChange) => boolean {
  const secondOf = ({ changedAt = 0 }: SeenChange) => Math.floor(changedAt / 1000);
  const files = Map.groupBy(changes, secondOf);
  const answers = new Map<number, boolean>();
  function isFewAround(at: number): boolean {
    const around = [at - 1, at, at + 1].flatMap((second) => files.get(second) ?? []);
    return new Set(around.map(keyOf)).size <= most;
  }
  return (change) => {
    const at = secondOf(change);
    // Thousands of files share a few seconds.
    const isFew = answers.get(at) ?? isFewAround(at);
    answers.set(at, isFew);
    return isFew;
  };
}

/**
 * Disks of other machines have clocks of their own, and this one's may be set. A change that would have come before the
 * call, or after it was seen, may have come at the end.
 */
function isLongAfter(startedAt: number, change: SeenChange, ms: number): boolean {
  const { changedAt = startedAt, seenAt = changedAt } = change;
  const isPossible = changedAt > startedAt - DISK_TICK_MS && changedAt <= seenAt + 1;
  return (isPossible ? changedAt : seenAt) > startedAt + ms;
}
