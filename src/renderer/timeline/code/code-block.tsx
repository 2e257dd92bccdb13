import { memo, useEffect, useMemo, useRef, useState } from "react";
import { UnformattedText } from "../markdown/unformatted-text";
import { useHasComeNear } from "../scroller/use-has-come-near";
import { CodeFrame } from "./code-frame";
import { startColouring, type ColouredGroup, type Colouring } from "./highlighter";
import { grammarOf, languageDisplayName } from "./languages";
import { useIsDark } from "./page-theme";

const linesInGroup = 16;
const mostColouredGroups = 300;
/** In longer code, what is out of sight costs nothing but its place. */
const mostPlainGroups = 12;
/** Nobody scrolls sideways through a longer line. */
const longestLine = 10_000;

interface CodeBlockProps {
  /** The word behind the fence; may be empty. */
  language: string;
  code: string;
}

export const CodeBlock = memo(function CodeBlock({ language, code }: CodeBlockProps) {
  const area = useRef<HTMLPreElement>(null);
  const groups = useMemo(() => groupLines(code), [code]);
  const coloured = useColours(groups, useHasComeNear(area) ? grammarOf(language) : null);
  return (
    <CodeFrame title={languageDisplayName(language)} code={code}>
      <pre ref={area} className="overflow-x-auto px-3.5 py-3 font-mono text-control -outline-offset-2 [tab-size:4]">
        <code className={groups ? "block w-max min-w-full" : "block"}>
          {groups?.map((text, index) => (
            <LineGroup key={index} text={text} coloured={coloured[index]} isLazy={groups.length > mostPlainGroups} />
          )) ?? <UnformattedText text={code} />}
        </code>
      </pre>
    </CodeFrame>
  );
});

/** A group that is full never changes, so it is coloured and drawn once. */
function groupLines(code: string): string[] | undefined {
  const lines = code.split("\n");
  if (lines.some((line) => line.length > longestLine)) return undefined;
  return Array.from({ length: Math.ceil(lines.length / linesInGroup) }, (_, group) =>
    lines.slice(group * linesInGroup, (group + 1) * linesInGroup).join("\n"),
  );
}

function useColours(groups: readonly string[] | undefined, grammar: string | null): readonly ColouredGroup[] {
  const theme = useIsDark() ? "github-dark" : "github-light";
  const [coloured, setColoured] = useState<readonly ColouredGroup[]>([]);
  const colouring = useRef<Colouring>(null);

  useEffect(() => {
    colouring.current = grammar === null ? null : startColouring(grammar, theme, setColoured);
    return () => colouring.current?.dispose();
  }, [grammar, theme]);
  useEffect(() => colouring.current?.update(groups?.slice(0, mostColouredGroups) ?? []), [groups, grammar, theme]);
  return grammar === null ? [] : coloured;
}

interface LineGroupProps {
  text: string;
  coloured: ColouredGroup | undefined;
  isLazy: boolean;
}

/** The newest letters show at once, and get their colour a moment later. */
const LineGroup = memo(function LineGroup({ text, coloured, isLazy }: LineGroupProps) {
  const known = coloured && text.startsWith(coloured.text) ? coloured : { text: "", runs: [] };
  const lazily = { contentVisibility: "auto", containIntrinsicSize: `auto 0 ${text.split("\n").length}lh` } as const;
  return (
    <span className="block" style={isLazy ? lazily : undefined}>
      {known.runs.map(({ text, color }, index) =>
        color ? (
          <span key={index} style={{ color }}>
            {text}
          </span>
        ) : (
          text
        ),
      )}
      {`${text.slice(known.text.length)}\n`}
    </span>
  );
});
