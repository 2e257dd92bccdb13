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

/** In a table a bar parts cells, whatever stands around it. */
export const escapeBars = (text: string) => text.replace(/(?<!\\)\|/g, "\\|");

export function fenceAround(code: string, shortest: number): string {
  return "`".repeat((code.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length + 1), shortest));
}
