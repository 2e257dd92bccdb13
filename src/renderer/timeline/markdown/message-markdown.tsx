import { memo, useEffect, useMemo, useState } from "react";
import { splitBlocks, type TextBlock } from "./split-blocks";
import { TextBlockView } from "./text-block";

/** So much is parsed at once, and so much more in each later turn: a text of any length leaves the window usable. */
const firstTurn = 16_000;
const laterTurn = 4_000;

interface MessageMarkdownProps {
  children: string;
  /** Tells the blocks of different messages apart, so that each can keep its place while others grow. */
  id?: string;
  isStreaming?: boolean;
}

/** The text of a message. What has been drawn stays; a text that grows redraws its last block. */
export const MessageMarkdown = memo(function MessageMarkdown({ children, id, isStreaming }: MessageMarkdownProps) {
  const { blocks, definitions } = useMemo(() => splitBlocks(children), [children]);
  const [allowance, setAllowance] = useState(firstTurn);
  const { shown, isAmple } = withinAllowance(blocks, allowance);

  useEffect(() => {
    if (isAmple) return;
    const timer = setTimeout(() => setAllowance(allowance + laterTurn));
    return () => clearTimeout(timer);
  }, [isAmple, allowance]);

  return (
    <div className="riziro-reading select-text" data-streaming={isStreaming || undefined}>
      {shown.map((block, index) => (
        <div
          key={index}
          data-scroll-anchor={id && `${id}:${index}`}
          data-continues={(block.kind === "markdown" && block.continues) || undefined}
        >
          <TextBlockView
            block={block}
            definitions={definitions}
            isGrowing={isStreaming === true && index === blocks.length - 1}
          />
        </div>
      ))}
    </div>
  );
});

/** What lies beyond it waits as plain text. `isAmple` leaves room for what a reply adds next. */
function withinAllowance(blocks: readonly TextBlock[], allowance: number) {
  let left = allowance;
  const shown = blocks.map((block): TextBlock => {
    if (block.kind === "markdown") {
      const isWaiting = left <= 0;
      left -= Math.min(block.source.length, laterTurn);
      return isWaiting ? { kind: "plain", text: block.source } : block;
    }
    if (block.kind !== "table") return block;
    // Cells cost the parser more than sentences do.
    const rows = block.rows.filter((group) => (left -= Math.min(group.length * 2, laterTurn)) > 0);
    return { ...block, rows };
  });
  return { shown, isAmple: left > laterTurn };
}
