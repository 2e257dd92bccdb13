import { memo, useEffect, useMemo, useRef, useState } from "react";
import { BlockCopy } from "./block-copy/block-copy";
import { createBlockSplitter, type TextBlock } from "./split-blocks";
import { TextBlockView, type TextBlockViewProps } from "./text-block";

/** So much is parsed at once, and so much more in each later turn: a text of any length leaves the window usable. */
const firstTurn = 16_000;
const laterTurn = 4_000;
/** What it takes to start the parser, in characters. */
const costOfBlock = 100;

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
  const [split] = useState(createBlockSplitter);
  const { blocks, definitions } = useMemo(() => split(children), [split, children]);
  const [allowance, setAllowance] = useState(firstTurn);
  const { shown, isAmple } = withinAllowance(blocks, allowance);

  useEffect(() => {
    if (isAmple) return;
    const timer = setTimeout(() => setAllowance(allowance + laterTurn));
    return () => clearTimeout(timer);
  }, [isAmple, allowance]);

  return (
    <div ref={root} className="riziro-reading relative select-text">
      {shown.map((block, index) => (
        <Block
          key={index}
          block={block}
          isFirst={index === 0}
          anchor={id && `${id}:${index}`}
          definitions={definitions}
          isGrowing={isStreaming === true && index === blocks.length - 1}
        />
      ))}
      {enableBlockCopy && !isStreaming && <BlockCopy root={root} blocks={blocks} />}
    </div>
  );
});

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

/** What lies beyond it waits as plain text. `isAmple` leaves room for what a reply adds next. */
function withinAllowance(blocks: readonly TextBlock[], allowance: number) {
  let left = allowance;
  const shown = blocks.map((block): TextBlock => {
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
  return { shown, isAmple: left > laterTurn };
}

const unparsedBlocks = new WeakMap<TextBlock, TextBlock>();

/** The same object each time, so that a waiting block is drawn once. */
function unparsed(block: TextBlock & { source: string }): TextBlock {
  if (!unparsedBlocks.has(block)) unparsedBlocks.set(block, { kind: "plain", text: block.source, line: block.line });
  return unparsedBlocks.get(block)!;
}
