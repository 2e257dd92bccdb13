import { structuredPatch } from "diff";
import type { CodeLine } from "../code/code-lines";
import { recordsField, startLineOf, textField, type ToolCall } from "./tool-call";

interface FileChange {
  lines: CodeLine[];
  added: number;
  removed: number;
}

interface Hunk {
  /** Absent where nobody knows at which line of the file the changed text stands. */
  oldStart?: number;
  newStart?: number;
  lines: readonly string[];
  /** The unchanged ones between the hunk before and this one, as far as the call names them. */
  between?: readonly string[] | undefined;
}

/** Comparing takes the square of this in steps. Beyond it, all that was is shown as removed and all that is as added. */
const mostEdits = 1_000;

export const changesFiles = (toolName: string) => ["Edit", "MultiEdit", "Write"].includes(toolName);

const changes = new WeakMap<ToolCall, FileChange>();

/** The row counts its lines and the card shows them; the texts are compared once. */
export function fileChangeOf(call: ToolCall): FileChange {
  if (!changes.has(call)) changes.set(call, findChange(call));
  return changes.get(call)!;
}

/**
 * What an edit or a write does to its file. The runtime's own record of it has the real line numbers, and says what was
 * true then whatever has happened to the file since; without one the call's texts are compared.
 */
function findChange({ toolName, input, details }: ToolCall): FileChange {
  const recorded = recordsField(details, "structuredPatch").flatMap(recordedHunk);
  // A single recorded hunk is all there is: the call's texts could add nothing to it.
  if (recorded.length === 1) return changeOf(recorded);
  const asked = toolName === "Write" ? compare("", textField(input, "content"), 1) : askedHunks(input);
  if (recorded.length === 0) return changeOf(asked);
  const isSameDivision = recorded.length === asked.length;
  return changeOf(
    recorded.map((hunk, index) => ({ ...hunk, ...(isSameDivision && { between: asked[index]!.between }) })),
  );
}

function askedHunks(input: unknown): Hunk[] {
  const edits = recordsField(input, "edits");
  return (edits.length > 0 ? edits : [input]).flatMap((edit) =>
    compare(textField(edit, "old_string", "oldText"), textField(edit, "new_string", "newText"), startLineOf(edit)),
  );
}

function recordedHunk({ oldStart, newStart, lines }: Record<string, unknown>): Hunk[] {
  if (typeof oldStart !== "number" || typeof newStart !== "number" || !Array.isArray(lines)) return [];
  return [{ oldStart, newStart, lines: lines.filter((line) => typeof line === "string") }];
}

function compare(before: string, after: string, start: number | undefined): Hunk[] {
  if (before === after) return [];
  const [old, now] = [before, after].map((text) => text && text.replace(/\r\n?/g, "\n").replace(/\n?$/, "\n"));
  const marked = (mark: string, text = "") =>
    text
      .split("\n")
      .slice(0, -1)
      .map((line) => mark + line);
  const hunks = structuredPatch("", "", old!, now!, "", "", { context: 3, maxEditLength: mostEdits })?.hunks ?? [
    { oldStart: 1, newStart: 1, lines: [...marked("-", old), ...marked("+", now)] },
  ];
  const oldLines = old!.split("\n");
  let end = NaN;
  return hunks.map(({ oldStart, newStart, lines }) => {
    const between = end < oldStart ? oldLines.slice(end - 1, oldStart - 1) : undefined;
    end = oldStart + lines.filter((line) => /^[ -]/.test(line)).length;
    return {
      lines,
      between,
      ...(start !== undefined && { oldStart: oldStart + start - 1, newStart: newStart + start - 1 }),
    };
  });
}

const sameLine = (text: string, number: number): CodeLine => ({ kind: "same", text, ...(number > 0 && { number }) });

function changeOf(hunks: readonly Hunk[]): FileChange {
  const change: FileChange = { lines: [], added: 0, removed: 0 };
  let [oldLine, newLine] = [NaN, NaN];
  for (const { oldStart = NaN, newStart = NaN, lines, between } of hunks) {
    const skipped = oldStart - oldLine || between?.length || 0;
    if (change.lines.length > 0) {
      const hidden = between?.length === skipped && between.map((text, index) => sameLine(text, newLine + index));
      change.lines.push({ kind: "gap", text: skipped > 0 ? `${skipped} 行未改动` : "⋯", ...(hidden && { hidden }) });
    }
    [oldLine, newLine] = [oldStart, newStart];
    for (const line of lines) {
      // The note that a file ends without a line break.
      if (line.startsWith("\\")) continue;
      const kind = line.startsWith("+") ? "added" : line.startsWith("-") ? "removed" : "same";
      const number = kind === "removed" ? oldLine : newLine;
      change.lines.push({ kind, text: line.slice(1).replace(/\r$/, ""), ...(number > 0 && { number }) });
      if (kind !== "added") oldLine++;
      if (kind !== "removed") newLine++;
      if (kind !== "same") change[kind]++;
    }
  }
  return change;
}
