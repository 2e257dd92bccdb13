/*
 * Splits code into groups of lines and keeps a colouring job fed with them, whose results reach
 * the component as state. A job belongs to one grammar and theme, so a change of either disposes
 * of it and starts another. The effect that feeds it must stay below the one that starts it, since
 * effects run in the order they are written.
 */
import { useEffect, useRef, useState } from "react";
import { startColouring, type ColouredGroup, type Colouring } from "./highlighter";
import { useIsDark } from "./page-theme";

export const linesInGroup = 16;
const mostColouredGroups = 300;
/** Nobody scrolls sideways through a longer line. */
export const longestLine = 10_000;

/** A group that is full never changes, so it is coloured and drawn once. */
export function groupLines(code: string): string[] | undefined {
  const lines = code.split("\n");
  // One overlong line leaves the whole text without groups.
  if (lines.some((line) => line.length > longestLine)) return undefined;
  return Array.from({ length: Math.ceil(lines.length / linesInGroup) }, (_, group) =>
    lines.slice(group * linesInGroup, (group + 1) * linesInGroup).join("\n"),
  );
}

export function useColours(groups: readonly string[] | undefined, grammar: string | null): readonly ColouredGroup[] {
  const theme = useIsDark() ? "github-dark" : "github-light";
  const [coloured, setColoured] = useState<readonly ColouredGroup[]>([]);
  const colouring = useRef<Colouring>(null);

  useEffect(() => {
    colouring.current = grammar === null ? null : startColouring(grammar, theme, setColoured);
    return () => colouring.current?.dispose();
  }, [grammar, theme]);
  useEffect(() => colouring.current?.update(groups?.slice(0, mostColouredGroups) ?? []), [groups, grammar, theme]);
  // Without a grammar the state may still hold an earlier job's groups.
  return grammar === null ? [] : coloured;
}
