import { lazy, Suspense } from "react";

const MessageMarkdown = lazy(async () => ({ default: (await import("./message-markdown")).MessageMarkdown }));

/** A model's text outside the timeline. It stands unformatted until the parser has been loaded. */
export function Markdown({ children }: { children: string }) {
  return (
    <Suspense fallback={<p className="text-reading whitespace-pre-wrap">{children}</p>}>
      <MessageMarkdown>{children}</MessageMarkdown>
    </Suspense>
  );
}
