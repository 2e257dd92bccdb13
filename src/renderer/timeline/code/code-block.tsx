import { memo, useEffect, useMemo, useState } from "react";
import { CodeFrame } from "./code-frame";
import { highlighterFor, loadGrammar } from "./highlighter";
import { grammarOf, languageDisplayName } from "./languages";
import { createLineReader, type Line, type ReadCode } from "./line-reader";
import { useIsDark } from "./page-theme";

interface CodeBlockProps {
  /** The word behind the fence; may be empty. */
  language: string;
  code: string;
}

export const CodeBlock = memo(function CodeBlock({ language, code }: CodeBlockProps) {
  const { groups, rest } = useColouredCode(code, grammarOf(language));
  return (
    <CodeFrame title={languageDisplayName(language)} code={code}>
      <pre tabIndex={-1} className="overflow-x-auto px-3 pb-3 font-mono text-control">
        <code>
          {groups.map((lines, index) => (
            <LineGroup key={index} lines={lines} isLast={index === groups.length - 1 && !rest} />
          ))}
          {rest}
        </code>
      </pre>
    </CodeFrame>
  );
});

function useColouredCode(code: string, grammar: string | null): ReadCode {
  const theme = useIsDark() ? "github-dark" : "github-light";
  // Raised when the grammar has come, and for every further part of a long text.
  const [turn, setTurn] = useState(0);
  const highlighter = grammar === null ? undefined : highlighterFor(grammar);
  const read = useMemo(
    () => (highlighter && grammar !== null ? createLineReader(highlighter, grammar, theme) : null),
    [highlighter, grammar, theme],
  );
  const result = useMemo<ReadCode>(
    () => (read ? read(code) : { groups: [], rest: code }),
    // eslint-disable-next-line react-hooks/exhaustive-deps -- a new turn reads on
    [read, code, turn],
  );

  useEffect(() => {
    if (grammar === null || result.rest === "") return;
    let isCurrent = true;
    const goOn = () => isCurrent && setTurn((count) => count + 1);
    const timer = read ? setTimeout(goOn) : void loadGrammar(grammar).then(() => highlighterFor(grammar) && goOn());
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [grammar, read, result]);
  return result;
}

/** The height of one line of code in pixels. A group that is out of sight costs nothing but its place. */
const lineHeight = 20;

const LineGroup = memo(function LineGroup({ lines, isLast }: { lines: readonly Line[]; isLast: boolean }) {
  const runs = joinRuns(lines, isLast);
  return (
    <span className="block [content-visibility:auto]" style={{ containIntrinsicHeight: lines.length * lineHeight }}>
      {runs.map(({ text, color }, index) => (
        <span key={index} style={{ color }}>
          {text}
        </span>
      ))}
    </span>
  );
});

interface Run {
  text: string;
  color: string | undefined;
}

/** Neighbours of one colour become one element: long code has ten thousands of tokens. */
function joinRuns(lines: readonly Line[], isLast: boolean): Run[] {
  const runs: Run[] = [];
  const add = (text: string, color: string | undefined) => {
    const before = runs.at(-1);
    if (before && (before.color === color || text.trim() === "")) before.text += text;
    else runs.push({ text, color });
  };
  lines.forEach((line, index) => {
    for (const { content, color } of line) add(content, color);
    if (!isLast || index < lines.length - 1) add("\n", undefined);
  });
  return runs;
}
