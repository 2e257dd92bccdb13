/*
 * Frames a piece of code with a title bar, a slot for further buttons and a copy button. It shows
 * `children` but copies `code`, so the caller has to keep the two in step.
 */
import { Check, Copy } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../ui/button";
import { useCopied } from "./use-copied";

interface CodeFrameProps {
  title: string;
  /** What the copy button copies. */
  code: string;
  actions?: ReactNode;
  children: ReactNode;
}

export function CodeFrame({ title, code, actions, children }: CodeFrameProps) {
  // `isCopied` swaps the icon and the label together, so that both tell the reader of the copy.
  const { isCopied, copy } = useCopied("CodeBlock");
  return (
    <figure className="code-block-wrapper overflow-clip rounded-md border border-border bg-field">
      {/* It stays in view above long code, and the copy button with it. */}
      <figcaption className="sticky top-0 z-1 flex h-8.5 items-center gap-1 border-b border-border bg-field-hover pr-0.75 pl-3.5 text-caption text-muted-foreground select-none in-[[role=feed]:has(>[data-sticky-question])]:top-10">
        <span className="min-w-0 flex-1 one-line">{title}</span>
        {actions}
        <Button size="small" kind="quiet" icon={isCopied ? <Check /> : <Copy />} onClick={() => void copy(code)}>
          {isCopied ? "已复制" : "复制"}
        </Button>
      </figcaption>
      {children}
    </figure>
  );
}
