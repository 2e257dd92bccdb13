/*
 * Shows a fenced block of code in groups of lines, each rendered by itself. `groupLines` cuts the
 * text and `useColours` gives the colours by the same index, so a group whose text and colours are
 * unchanged is left alone by its `memo`. Without groups, the code is shown as one unformatted
 * text.
 */
import { memo, useMemo, useRef } from "react";
import { UnformattedText } from "../markdown/unformatted-text";
import { useHasComeNear } from "../scroller/use-is-near";
import { CodeFrame } from "./code-frame";
import type { ColouredGroup } from "./highlighter";
import { grammarOf, languageDisplayName } from "./languages";
import { groupLines, useColours } from "./use-colours";

/** In longer code, what is out of sight costs nothing but its place. */
const mostPlainGroups = 12;

interface CodeBlockProps {
  /** The word behind the fence; may be empty. */
  language: string;
  code: string;
}

export const CodeBlock = memo(function CodeBlock({ language, code }: CodeBlockProps) {
  const area = useRef<HTMLPreElement>(null);
  const groups = useMemo(() => groupLines(code), [code]);
  // Null stands in for the grammar until the block has come near.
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

interface LineGroupProps {
  text: string;
  coloured: ColouredGroup | undefined;
  isLazy: boolean;
}

/** The newest letters show at once, and get their colour a moment later. */
const LineGroup = memo(function LineGroup({ text, coloured, isLazy }: LineGroupProps) {
  // Colours may lag behind the text. If `let a` was coloured and the text is now `let a = 1`, the
  // runs cover `let a` and the rest follows plain; if the beginning has changed, they are dropped.
  const known = coloured && text.startsWith(coloured.text) ? coloured : { text: "", runs: [] };
  // The count of lines holds the place of a group not yet drawn: 40 lines reserve `40lh`.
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
