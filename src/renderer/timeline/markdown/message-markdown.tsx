import { lazy, memo, Suspense, useMemo } from "react";
import { CodeBlock } from "../code/code-block";
import { DiagramBlock } from "../diagrams/diagram-block";
import { MarkdownRenderer } from "./markdown-renderer";
import { normalizeMathDelimiters } from "./prepare-text";
import { splitBlocks, type TextBlock } from "./split-blocks";

const FormulaMarkdown = lazy(() => import("./formula-markdown"));

interface MessageMarkdownProps {
  children: string;
  /** Tells the blocks of different messages apart, so that each can keep its place while others grow. */
  id?: string;
  isStreaming?: boolean;
}

/** The text of a message. What has been drawn stays; a text that grows redraws its last block. */
export const MessageMarkdown = memo(function MessageMarkdown({
  children,
  id,
  isStreaming = false,
}: MessageMarkdownProps) {
  const blocks = useMemo(() => splitBlocks(normalizeMathDelimiters(children)), [children]);
  return (
    <div className="riziro-reading select-text" data-streaming={isStreaming || undefined}>
      {blocks.map((block, index) => (
        <div key={index} data-scroll-anchor={id && `${id}:${index}`}>
          <Block block={block} isGrowing={isStreaming && index === blocks.length - 1} />
        </div>
      ))}
    </div>
  );
});

function Block({ block, isGrowing }: { block: TextBlock; isGrowing: boolean }) {
  if (block.kind === "code") {
    if (block.language === "mermaid" && !isGrowing) return <DiagramBlock source={block.code} />;
    return <CodeBlock language={block.language} code={block.code} />;
  }
  if (!block.source.includes("$")) return <MarkdownRenderer>{block.source}</MarkdownRenderer>;
  return (
    <Suspense fallback={<MarkdownRenderer>{block.source}</MarkdownRenderer>}>
      <FormulaMarkdown>{block.source}</FormulaMarkdown>
    </Suspense>
  );
}
