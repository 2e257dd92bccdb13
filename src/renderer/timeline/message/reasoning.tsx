/*
 * Draws a heading button and, while open, the markdown text below it. Whether it is open comes
 * from `useOpened`, which keeps the reader's choice by `id` outside the component, so that choice
 * survives unmounting. `isStreaming` changes the icon and is passed on to the markdown.
 */
import { Lightbulb } from "lucide-react";
import { useState } from "react";
import { Spinner } from "../../ui/spinner";
import { MessageMarkdown } from "../markdown/message-markdown";
import { Arrow, stepIndent, stepLine } from "./step-line";
import { useOpened } from "./use-opened";

interface ReasoningProps {
  /**
   * Also the key of the remembered choice: two parts with one id would open and close together.
   */
  id: string;
  label: string;
  children: string;
  isStreaming: boolean;
  isOpenAtFirst?: boolean;
  /** Unlike `isOpenAtFirst` it is followed when it changes, until the reader has chosen. */
  isOpenUnasked?: boolean;
  enableBlockCopy?: boolean;
}

/** What the model thought before it answered. */
export function Reasoning({ id, label, children, isStreaming, enableBlockCopy, ...opening }: ReasoningProps) {
  // State keeps the value of the first render, so a later change of the prop neither opens nor
  // closes anything.
  const [wasOpenAtFirst] = useState(opening.isOpenAtFirst);
  const { isOpen, toggle } = useOpened(id, wasOpenAtFirst || opening.isOpenUnasked);
  return (
    <section>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => toggle(currentTarget)}
        className={stepLine}
      >
        {isStreaming ? <Spinner /> : <Lightbulb aria-hidden />}
        {label}
        <Arrow isOpen={isOpen} />
      </button>
      {isOpen && (
        <div className={`riziro-thinking mt-0.5 mb-2 text-muted-foreground ${stepIndent}`}>
          <MessageMarkdown id={id} isStreaming={isStreaming} enableBlockCopy={enableBlockCopy}>
            {children}
          </MessageMarkdown>
        </div>
      )}
    </section>
  );
}
