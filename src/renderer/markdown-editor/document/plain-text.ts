import { formulasIn } from "@riziro/shared/formulas";

/**
 * Ways to write text so that it is read as text, from the plainest on: as it stands; with those backslashes doubled that
 * would be lost. Whoever uses one reads the result, and takes the next where it is not right.
 */
export const plainWritings: readonly ((text: string) => string)[] = [
  (text) => text,
  (text) => text.replace(/\\(?=[!-/:-@[-`{-~])/g, "\\\\"),
];

/** With a backslash before every sign that could mean something. */
export const escapeSigns = (text: string) => text.replace(/[\\`*_~[\]<>|$&#]/g, "\\$&");

/** In a table a bar parts cells, unless it belongs to a formula: there it would mean another sign with a backslash. */
export function escapeBars(text: string): string {
  let written = "";
  let last = 0;
  const escape = (piece: string) => piece.replace(/(?<!\\)\|/g, "\\|");
  for (const { start, end } of formulasIn(text)) {
    written += escape(text.slice(last, start)) + text.slice(start, end);
    last = end;
  }
  return written + escape(text.slice(last));
}

export function fenceAround(code: string, shortest: number): string {
  return "`".repeat((code.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length + 1), shortest));
}
