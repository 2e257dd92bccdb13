/*
 * Draws the lines of a file or a diff with signs and colours, and opens gaps in place. Opened gaps
 * are first replaced by their hidden lines; the resulting list is then joined into text for
 * colouring, and drawn group by group. A line's position in that list has to match its position in
 * the coloured text, because `LineGroup` finds the colours of a line by index alone.
 */
import { memo, useCallback, useMemo, useRef, useState } from "react";
import { useHasComeNear } from "../scroller/use-is-near";
import type { ColouredGroup, Run } from "./highlighter";
import { grammarOfFile } from "./languages";
import { groupLines, linesInGroup, longestLine, useColours } from "./use-colours";

/** A "gap" stands for lines that are left out, and its text says how many. Where they are known, it opens into them. */
export interface CodeLine {
  kind: "same" | "added" | "removed" | "gap";
  text: string;
  /** Its place in the file, where that is known. */
  number?: number;
  hidden?: readonly CodeLine[];
}

const looks = {
  same: { row: "bg-field", mark: "", sign: "" },
  added: { row: "bg-success-soft", mark: "text-success", sign: "+" },
  removed: { row: "bg-danger-soft", mark: "text-danger", sign: "−" },
  gap: { row: "bg-field-hover text-muted-foreground", mark: "", sign: "" },
};

/** Lines of a file, or the changes to it, with their numbers. Selecting them takes the code alone. */
export const CodeLines = memo(function CodeLines({ path, lines: given }: { path: string; lines: readonly CodeLine[] }) {
  const area = useRef<HTMLDivElement>(null);
  const [opened, setOpened] = useState<ReadonlySet<CodeLine>>(new Set());
  // Gaps are remembered as objects, so a new `lines` prop with fresh objects shows them closed
  // again. With one opened gap of 3 hidden lines, 5 given lines become 7. While nothing is open
  // the given array itself is passed on, and the memos below keep their results.
  const lines = useMemo(
    () => (opened.size > 0 ? given.flatMap((line) => (opened.has(line) && line.hidden) || line) : given),
    [given, opened],
  );
  // Stays the same function between renders, as a new one would make each memoised group render
  // again.
  const open = useCallback((gap: CodeLine) => {
    setOpened((before) => new Set(before).add(gap));
    // The button goes with its line.
    area.current?.focus();
  }, []);
  // A gap becomes an empty line: its words are no code and must not reach the grammar, yet leaving
  // it out would shift the colours of the lines behind it.
  const groups = useMemo(
    () => groupLines(lines.map(({ kind, text }) => (kind === "gap" ? "" : text)).join("\n")),
    [lines],
  );
  const coloured = useColours(groups, useHasComeNear(area) ? grammarOfFile(path) : null);
  const highest = lines.reduce((most, { number = 0 }) => Math.max(most, number), 0);
  // At least three places, so 7 and 120 take the same width and 1200 takes four; without any
  // numbers the column has no width.
  const digits = highest === 0 ? 0 : Math.max(3, String(highest).length);
  const count = Math.ceil(lines.length / linesInGroup);
  return (
    <div
      ref={area}
      tabIndex={-1}
      className="max-h-100 overflow-auto font-mono text-caption leading-5 -outline-offset-2 [tab-size:4]"
    >
      <div className="w-max min-w-full">
        {Array.from({ length: count }, (_, group) => (
          <LineGroup
            key={group}
            lines={lines}
            from={group * linesInGroup}
            digits={digits}
            onOpen={open}
            coloured={coloured[group]?.text === groups?.[group] ? coloured[group] : undefined}
          />
        ))}
      </div>
    </div>
  );
});

interface LineGroupProps {
  lines: readonly CodeLine[];
  from: number;
  digits: number;
  coloured: ColouredGroup | undefined;
  onOpen(gap: CodeLine): void;
}

const LineGroup = memo(function LineGroup({ lines, from, digits, coloured, onOpen }: LineGroupProps) {
  const runs = runsByLine(coloured?.runs ?? []);
  return lines.slice(from, from + linesInGroup).map((line, index) => {
    const { kind, text, number, hidden } = line;
    return (
      <div key={index} data-line={kind} className={`flex ${looks[kind].row}`}>
        <span
          className={`sticky left-0 flex bg-inherit pl-2 select-none ${looks[kind].mark || "text-muted-foreground"}`}
        >
          <span className="text-end opacity-80" style={{ width: `${digits}ch` }}>
            {number}
          </span>
          <span className="w-5 text-center">{looks[kind].sign}</span>
        </span>
        <span className={`pr-3 whitespace-pre ${kind === "gap" ? "font-sans select-none" : ""}`}>
          {coloured && kind !== "gap" ? (
            runs[index]?.map((run, place) => (
              <span key={place} style={{ color: run.color }}>
                {run.text}
              </span>
            ))
          ) : hidden ? (
            <button
              type="button"
              aria-expanded={false}
              className="cursor-pointer hover:underline"
              onClick={() => onOpen(line)}
            >
              {text}
            </button>
          ) : (
            text.slice(0, longestLine)
          )}
        </span>
      </div>
    );
  });
});

/**
 * Turns runs that may span lines into one list per line. A run `a\nb` followed by a run `c` gives
 * `[a]` and `[b, c]`. Empty pieces are left out but their line stays, so the index still matches.
 */
function runsByLine(runs: readonly Run[]): Run[][] {
  const lines: Run[][] = [[]];
  for (const { text, color } of runs) {
    for (const [index, piece] of text.split("\n").entries()) {
      if (index > 0) lines.push([]);
      if (piece) lines.at(-1)!.push({ text: piece, color });
    }
  }
  return lines;
}
