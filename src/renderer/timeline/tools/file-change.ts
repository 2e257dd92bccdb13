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
  if (recorded.length > 0) return changeOf(recorded);
  if (toolName === "Write") return changeOf(compare("", textField(input, "content"), 1));
  const edits = recordsField(input, "edits");
  return changeOf(
    (edits.length > 0 ? edits : [input]).flatMap((edit) =>
      compare(textField(edit, "old_string", "oldText"), textField(edit, "new_string", "newText"), startLineOf(edit)),
    ),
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
  return hunks.map(({ oldStart, newStart, lines }) =>
    start === undefined ? { lines } : { oldStart: oldStart + start - 1, newStart: newStart + start - 1, lines },
  );
}

function changeOf(hunks: readonly Hunk[]): FileChange {
  const change: FileChange = { lines: [], added: 0, removed: 0 };
  let oldLine = NaN;
  for (const { oldStart = NaN, newStart = NaN, lines } of hunks) {
    const skipped = oldStart - oldLine;
    if (change.lines.length > 0) change.lines.push({ kind: "gap", text: skipped > 0 ? `${skipped} 行未改动` : "⋯" });
    oldLine = oldStart;
    let newLine = newStart;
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
