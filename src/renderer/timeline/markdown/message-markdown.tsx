import { memo, use, useEffect, useMemo, useRef, useState } from "react";
import { copySelection } from "../copying/copied-selection";
import { BlockCopy } from "./block-copy/block-copy";
import { IsFileContext } from "./is-file";
import { createBlockSplitter, type TextBlock } from "./split-blocks";
import { sourceOf, TextBlockView, type TextBlockViewProps } from "./text-block";
import { UnformattedText } from "./unformatted-text";

/** So much is parsed at once, and so much more in each later turn: a text of any length leaves the window usable. */
const firstTurn = 16_000;
const laterTurn = 4_000;
/** What it takes to start the parser, in characters. */
const costOfBlock = 100;
/** In blocks. Most texts are one section. */
const firstSection = 200;
const laterSection = 50;

interface MessageMarkdownProps {
  children: string;
  /** Tells the blocks of different messages apart, so that each can keep its place while others grow. */
  id?: string;
  isStreaming?: boolean;
  /** Its paragraphs, items and tables can be copied one by one, once it has been written. */
  enableBlockCopy?: boolean;
}

/** The text of a message. What has been drawn stays; a text that grows redraws its last block. */
export const MessageMarkdown = memo(function MessageMarkdown({
  children,
  id,
  isStreaming,
  enableBlockCopy,
}: MessageMarkdownProps) {
  const root = useRef<HTMLDivElement>(null);
  const isFile = use(IsFileContext);
  const [split] = useState(() => createBlockSplitter(isFile));
  const { blocks, definitions } = useMemo(() => split(children), [split, children]);
  const [allowance, setAllowance] = useState(firstTurn);
  const { shown, reach, isAmple } = withinAllowance(blocks, allowance);

  useEffect(() => {
    if (isAmple) return;
    const timer = setTimeout(() => setAllowance(allowance + laterTurn));
    return () => clearTimeout(timer);
  }, [isAmple, allowance]);

  return (
    <div ref={root} className="riziro-reading relative select-text" onCopy={copySelection}>
      {sectionsOf(shown).map((section) => (
        <Section
          key={section.start}
          {...section}
          isWaiting={section.start > reach}
          id={id}
          definitions={definitions}
          growing={isStreaming ? blocks.length - 1 : undefined}
        />
      ))}
      {enableBlockCopy && !isStreaming && <BlockCopy root={root} blocks={blocks} />}
    </div>
  );
});

interface SectionProps extends Pick<TextBlockViewProps, "definitions"> {
  /** The place of its first block in the text. */
  start: number;
  blocks: readonly TextBlock[];
  /** None of it can be drawn yet. */
  isWaiting: boolean;
  id: string | undefined;
  /** The place of the block that is being written. */
  growing: number | undefined;
}

const Section = memo(function Section({ start, blocks, isWaiting, id, definitions, growing }: SectionProps) {
  if (isWaiting) {
    return (
      <div className="riziro-section" data-source-line={blocks[0]!.line}>
        <UnformattedText text={blocks.map(sourceOf).join("\n\n")} />
      </div>
    );
  }
  const drawn = blocks.map((block, offset) => {
    const index = start + offset;
    return (
      <Block
        key={index}
        block={block}
        isFirst={index === 0}
        anchor={id && `${id}:${index}`}
        definitions={definitions}
        isGrowing={index === growing}
      />
    );
  });
  return start === 0 ? drawn : <div className="riziro-section">{drawn}</div>;
}, isSameSection);

function isSameSection(before: SectionProps, now: SectionProps): boolean {
  return (
    before.isWaiting === now.isWaiting &&
    before.definitions === now.definitions &&
    before.growing === now.growing &&
    before.blocks.length === now.blocks.length &&
    before.blocks.every((block, index) => block === now.blocks[index])
  );
}

/** Of a very long text the browser lays out only the sections that are in view. */
function sectionsOf(blocks: readonly TextBlock[]): Pick<SectionProps, "start" | "blocks">[] {
  const sections = [{ start: 0, blocks: blocks.slice(0, firstSection) }];
  for (let start = firstSection; start < blocks.length; start += laterSection) {
    sections.push({ start, blocks: blocks.slice(start, start + laterSection) });
  }
  return sections;
}

interface BlockProps extends TextBlockViewProps {
  anchor: string | undefined;
  isFirst: boolean;
}

const Block = memo(function Block({ anchor, isFirst, ...view }: BlockProps) {
  const prose = view.block.kind === "markdown" ? view.block : undefined;
  return (
    <div
      data-scroll-anchor={anchor}
      data-source-line={view.block.line}
      data-begins={isFirst || undefined}
      data-continues={prose?.continues || undefined}
      data-growing={(prose && view.isGrowing) || undefined}
    >
      <TextBlockView {...view} />
    </div>
  );
});

/**
 * What lies beyond it, after the block at `reach`, waits as plain text. `isAmple` leaves room for what a reply adds next.
 */
function withinAllowance(blocks: readonly TextBlock[], allowance: number) {
  let left = allowance;
  let reach = 0;
  const shown = blocks.map((block, index): TextBlock => {
    if (left > 0) reach = index;
    if (block.kind === "markdown") {
      const isWaiting = left <= 0;
      left -= Math.min(block.source.length + costOfBlock, laterTurn);
      return isWaiting ? unparsed(block) : block;
    }
    if (block.kind !== "table") return block;
    // Cells cost the parser more than sentences do.
    const rows = block.rows.filter((group) => (left -= Math.min(group.length * 2, laterTurn)) > 0);
    return rows.length === block.rows.length ? block : { ...block, rows };
  });
  return { shown, reach, isAmple: left > laterTurn };
}

const unparsedBlocks = new WeakMap<TextBlock, TextBlock>();

/** Answers the same object each time, so that a waiting block is drawn once. */
function unparsed(block: TextBlock & { source: string }): TextBlock {
  if (!unparsedBlocks.has(block)) unparsedBlocks.set(block, { kind: "plain", text: block.source, line: block.line });
  return unparsedBlocks.get(block)!;
}
