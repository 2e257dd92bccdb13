/*
 * Draws one block of text according to its kind: plain, code, markdown or table. Markdown and
 * table rows both end in one parsing step, which appends the link definitions and switches to the
 * formula renderer when the text holds formulas. While a block grows, its unfinished end is calmed
 * before it is parsed. Text too hard to parse is shown unformatted, and so is a block whose
 * drawing throws, because an error boundary stands around it.
 */
import { formulasIn } from "@riziro/shared/formulas";
import { Component, lazy, memo, Suspense, type ReactNode } from "react";
import type { Components } from "react-markdown";
import { HeldPicturesContext, holdPictures } from "./markdown-picture";
import { FencedCode, IsGrowingContext, MarkdownRenderer, readingComponents, Table } from "./markdown-renderer";
import { isTooHardToParse } from "./parser-limits";
import type { TextBlock } from "./split-blocks";
import { calmUnfinished, calmUnfinishedCode, calmUnfinishedLine } from "./unfinished-text";
import { UnformattedText } from "./unformatted-text";

/**
 * Loaded the first time a text with formulas is drawn; until then the Suspense fallback in Parsed
 * stands in.
 */
const FormulaMarkdown = lazy(() => import("./formula-markdown"));

export interface TextBlockViewProps {
  block: TextBlock;
  definitions: string;
  isGrowing: boolean;
}

export function TextBlockView(props: TextBlockViewProps) {
  return (
    <Contained block={props.block}>
      <Drawn {...props} />
    </Contained>
  );
}

function Drawn({ block, definitions, isGrowing }: TextBlockViewProps) {
  switch (block.kind) {
    case "plain":
      return <UnformattedText text={block.text} />;
    case "code": {
      // A fence that was never closed counts as whole once the text stops growing. Only an open,
      // growing one has its last line checked for the first marks of a closing fence.
      const isWhole = block.isClosed || !isGrowing;
      const code = isWhole ? block.code : calmUnfinishedCode(block.code);
      return <FencedCode language={block.language} code={code} isWhole={isWhole} />;
    }
    case "markdown":
      return <Prose source={block.source} definitions={definitions} isGrowing={isGrowing} />;
    case "table": {
      // A table with a head and no rows yet still needs one group, or nothing of it would be
      // drawn.
      const groups = block.rows.length > 0 ? block.rows : [""];
      // Rows parse as a table only below a head, so each group gets a copy; laterRows hides it
      // from the second group on.
      const sources = groups.map((rows) => `${block.head}\n${rows}`);
      // One group that is too hard turns the whole table into plain text, so it is never half
      // drawn.
      if (sources.some(isTooHardToParse)) return <UnformattedText text={sourceOf(block)} />;
      return (
        <Table>
          {sources.map((source, index) => (
            <TableRows
              key={index}
              source={isGrowing && index === groups.length - 1 ? calmUnfinishedLine(source) : source}
              definitions={definitions}
              hasHead={index === 0}
            />
          ))}
        </Table>
      );
    }
  }
}

interface SourceProps {
  source: string;
  definitions: string;
}

const Prose = memo(function Prose({ source: written, definitions, isGrowing }: SourceProps & { isGrowing: boolean }) {
  const { source, pictures } = holdPictures(written, isGrowing);
  if (isTooHardToParse(source)) return <UnformattedText text={written} />;
  return (
    <IsGrowingContext value={isGrowing}>
      <HeldPicturesContext value={pictures}>
        <Parsed source={isGrowing ? calmUnfinished(source) : source} definitions={definitions} />
      </HeldPicturesContext>
    </IsGrowingContext>
  );
});

/**
 * The groups share the Table that Drawn puts around them, so each parsed table gives up its own
 * element and leaves its children.
 */
const firstRows: Components = { ...readingComponents, table: ({ children }) => children };
const laterRows: Components = { ...firstRows, thead: () => null };

/** Each group of rows is parsed as a table of its own, so a long table costs no more than a short one as it grows. */
const TableRows = memo(function TableRows({ hasHead, ...text }: SourceProps & { hasHead: boolean }) {
  return <Parsed {...text} components={hasHead ? firstRows : laterRows} />;
});

function Parsed({ source, definitions, components }: SourceProps & { components?: Components }) {
  const withLinks = (text: string) =>
    definitions && text.includes("[") && !isTooHardToParse(definitions) ? `${text}\n\n${definitions}` : text;
  const own = { components, ownLines: source.split("\n").length };
  const withoutFormulas = <MarkdownRenderer {...own}>{withLinks(source)}</MarkdownRenderer>;
  if (formulasIn(source).length === 0) return withoutFormulas;
  const isComing = (
    <>
      {withoutFormulas}
      <span hidden data-formula-comes />
    </>
  );
  return (
    <Suspense fallback={isComing}>
      <FormulaMarkdown {...own}>{withLinks(source)}</FormulaMarkdown>
    </Suspense>
  );
}

export function sourceOf(block: TextBlock): string {
  if (block.kind === "table") return [block.head, ...block.rows].join("\n");
  return block.kind === "markdown" ? block.source : block.kind === "code" ? block.code : block.text;
}

/** A block that cannot be drawn is shown as it was written, and takes nothing else with it. */
class Contained extends Component<{ block: TextBlock; children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }
  /**
   * The argument holds the previous props. Blocks are compared by identity, so a new block object
   * gets a fresh try after a failure, while the same one stays unformatted.
   */
  override componentDidUpdate({ block }: { block: TextBlock }) {
    if (this.state.hasFailed && block !== this.props.block) this.setState({ hasFailed: false });
  }
  override render() {
    return this.state.hasFailed ? <UnformattedText text={sourceOf(this.props.block)} /> : this.props.children;
  }
}
