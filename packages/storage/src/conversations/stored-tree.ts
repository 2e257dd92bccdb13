import { setImmediate as nextTurn } from "node:timers/promises";
import { readLineBatches, type FileLine } from "../files/line-batches";
import type { MessageLines } from "./message-lines";
import { isCutOff, placeByMessage, messageInLine, type PlacedMessage } from "./placed-message";

/** What a log holds, without the texts. */
export interface StoredTree {
  messages: Map<string, PlacedMessage>;
  /** Lines from before there were branches name no parent: such a message hangs under the one before it. */
  isLegacy: boolean;
  hasRepeatedIds: boolean;
  damagedLines: number;
}

/** Of the whole log, or only of the lines that begin after a place in it. */
export function readStoredTree(path: string, lines: MessageLines, from = 0): StoredTree {
  const steps = readInSteps(path, lines, from);
  for (let step = steps.next(); ; step = steps.next()) if (step.done) return step.value;
}

/** Of the whole log; other work goes on between two batches of lines. */
export async function loadStoredTree(path: string, lines: MessageLines): Promise<StoredTree> {
  const steps = readInSteps(path, lines, 0);
  for (let step = steps.next(); ; step = steps.next()) {
    if (step.done) return step.value;
    await nextTurn();
  }
}

function* readInSteps(path: string, lines: MessageLines, from: number): Generator<void, StoredTree> {
  const tree: StoredTree = { messages: new Map(), isLegacy: false, hasRepeatedIds: false, damagedLines: 0 };
  const gaps: Gap[] = [];
  let previousId: string | null = null;
  let isInsideLine = from > 0;

  function add(line: FileLine): void {
    let place = messageInLine(line);
    if (!place) {
      const { message, isLegacy } = lines.parse(line.bytes, previousId);
      tree.isLegacy ||= isLegacy;
      if (message) place = placeByMessage(line, message);
    }
    if (place) {
      tree.hasRepeatedIds ||= tree.messages.has(place.id);
      tree.messages.set(place.id, place);
      previousId = place.id;
    } else {
      gaps.push({ start: line.start, end: line.start + line.bytes.length, previousId });
      // What was still being written when the program ended was never promised to anybody.
      if (!isCutOff(line)) tree.damagedLines++;
    }
  }

  for (const batch of readLineBatches(path, from)) {
    for (const line of batch) {
      if (!isInsideLine) add(line);
      isInsideLine = false;
    }
    yield;
  }
  if (from === 0 && gaps.length > 0) tree.messages = withLostParents(tree.messages, gaps);
  return tree;
}

/** A line that says nothing about its message any more. */
interface Gap {
  start: number;
  end: number;
  previousId: string | null;
}

/**
 * A damaged line costs its own message and not the way to all that hangs under it: the lost one keeps its place, under
 * the message before it. Nearly always that was its parent.
 */
function withLostParents(messages: Map<string, PlacedMessage>, gaps: Gap[]): Map<string, PlacedMessage> {
  const lost = new Map<string, PlacedMessage>();
  for (const { parentId, role, createdAt, start } of messages.values()) {
    if (parentId === null || messages.has(parentId) || lost.has(parentId)) continue;
    const gap = gaps.findLast((candidate) => candidate.start < start);
    if (!gap) continue;
    lost.set(parentId, {
      id: parentId,
      parentId: gap.previousId,
      role: role === "user" ? "assistant" : "user",
      createdAt,
      start: gap.start,
      end: gap.end,
    });
  }
  return lost.size === 0 ? messages : new Map([...messages, ...lost].sort(([, a], [, b]) => a.start - b.start));
}
