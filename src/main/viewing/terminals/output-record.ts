/** What a terminal has written, for a page that shows it anew. */
import type { TerminalSnapshot } from "@riziro/shared/messages";

export interface OutputRecord {
  readonly sequence: number;
  add(batch: { sequence: number; data: string }): void;
  snapshot(): TerminalSnapshot;
}

/** More than a page keeps to scroll back to. */
const KEPT_CHARACTERS = 1_000_000;

/** Programs switch these on when they start: the other screen, the mouse, bracketed paste … None has a longer number. */
// eslint-disable-next-line no-control-regex
const MODE_CHANGE = /\x1b\[\?(\d{1,4}(?:;\d{1,4})*)([hl])/g;

export function createOutputRecord(keptCharacters = KEPT_CHARACTERS): OutputRecord {
  let sequence = 0;
  let batches: string[] = [];
  let length = 0;
  /** As they were where the record begins. Without them an editor that runs for hours would appear on the wrong screen. */
  const modes = new Map<string, string>();

  /** Drops half of it at once, so that not every batch copies all the others. */
  function forgetBeginning(): void {
    const text = batches.join("");
    const end = text.length - Math.floor(keptCharacters / 2);
    // Neither a line nor a control sequence is cut, unless a program has written no line for very long.
    const lineEnd = text.indexOf("\n", end);
    const escape = text.indexOf("\x1b", end);
    const cut = lineEnd !== -1 ? lineEnd + 1 : escape !== -1 ? escape : end;
    for (const [, numbers, state] of text.slice(0, cut).matchAll(MODE_CHANGE)) {
      for (const number of numbers!.split(";")) modes.set(number, state!);
    }
    batches = [text.slice(cut)];
    length = text.length - cut;
  }

  return {
    get sequence() {
      return sequence;
    },
    add(batch) {
      sequence = batch.sequence;
      batches.push(batch.data);
      length += batch.data.length;
      if (length > keptCharacters) forgetBeginning();
    },
    snapshot() {
      const output = batches.join("");
      batches = [output];
      return { output: [...modes].map(([number, state]) => `\x1b[?${number}${state}`).join("") + output, sequence };
    },
  };
}
