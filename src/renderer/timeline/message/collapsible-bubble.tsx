/*
 * Shows a text and, when it is taller than about ten lines, cuts it to its beginning with a button
 * to open and close it. The height is measured whenever the text changes, the open state comes
 * from `useOpened` under the message's id, and the two together decide whether the cut applies.
 * The bubble only adds the coloured box.
 */
import { ChevronDown, ChevronUp } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../ui/button";
import { IsTypedContext } from "../markdown/markdown-renderer";
import { MessageMarkdown } from "../markdown/message-markdown";
import { useOpened } from "./use-opened";

/**
 * Decides when a text counts as long. How much of it shows when cut is set apart from this, by
 * `max-h` below.
 */
const mostLines = 10;

interface CollapsibleTextProps {
  id: string;
  children: string;
}

/** What the user wrote. */
export function CollapsibleMessageBubble(props: CollapsibleTextProps) {
  return (
    <div className="riziro-question max-w-full rounded-lg bg-primary/10 px-4 py-2.5">
      <CollapsibleText {...props} />
    </div>
  );
}

/** Of a long text that the person knows, or need not, only the beginning shows until they ask for all. */
export function CollapsibleText({ id, children }: CollapsibleTextProps) {
  const text = useRef<HTMLDivElement>(null);
  const [isLong, setIsLong] = useState(false);
  const { isOpen, toggle } = useOpened(id);
  const isCut = isLong && !isOpen;

  // Measured before the browser paints, so a long text does not flash up whole first.
  // `scrollHeight` includes what is hidden, so the cut itself does not change the result. With a
  // line height of 24px the limit is 24 * 10 + 10 = 250px: 250 is still short, 251 is long.
  useLayoutEffect(() => {
    const element = text.current!;
    setIsLong(element.scrollHeight > parseFloat(getComputedStyle(element).lineHeight) * mostLines + 10);
  }, [children]);

  return (
    <>
      <div
        ref={text}
        className={`text-reading [&_p]:whitespace-pre-wrap ${isCut ? "max-h-[6.5em] overflow-hidden mask-b-from-60%" : ""}`}
      >
        {/* What is cut off cannot hold the reader's place. */}
        <IsTypedContext value>
          <MessageMarkdown id={isCut ? undefined : id}>{children}</MessageMarkdown>
        </IsTypedContext>
      </div>
      {isLong && (
        <div className="mt-1 -mb-1 -ml-2 flex text-muted-foreground">
          <Button
            size="small"
            kind="quiet"
            icon={isOpen ? <ChevronUp /> : <ChevronDown />}
            aria-expanded={isOpen}
            onClick={({ currentTarget }) => toggle(isOpen ? currentTarget : text.current!)}
          >
            {isOpen ? "收起" : "展开全部"}
          </Button>
        </div>
      )}
    </>
  );
}
