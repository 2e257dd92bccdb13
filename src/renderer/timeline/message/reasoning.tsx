import { ChevronRight } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { Spinner } from "../../ui/spinner";
import { MessageMarkdown } from "../markdown/message-markdown";
import { useOptionalConversationScroll } from "../scroller/conversation";

/** What the model thought before it answered. Closed until the reader asks for it. */
export function Reasoning({ children, isStreaming = false }: { children: string; isStreaming?: boolean }) {
  const [isOpen, setIsOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const finishLayout = useRef<() => void>(null);
  const scroll = useOptionalConversationScroll();

  // The line that was clicked stays under the pointer.
  useLayoutEffect(() => {
    finishLayout.current?.();
    finishLayout.current = null;
  }, [isOpen]);
  function toggle() {
    finishLayout.current = scroll?.beginLayout(trigger.current!) ?? null;
    setIsOpen(!isOpen);
  }

  return (
    <section className="mb-3">
      <button
        ref={trigger}
        type="button"
        aria-expanded={isOpen}
        onClick={toggle}
        className="-ml-1 flex items-center gap-1.5 rounded-sm px-1 py-0.5 text-control text-muted-foreground transition-colors hover:text-foreground"
      >
        {isStreaming ? (
          <span className="flex *:size-4">
            <Spinner />
          </span>
        ) : (
          <ChevronRight aria-hidden className={`size-4 transition-transform ${isOpen ? "rotate-90" : ""}`} />
        )}
        {isStreaming ? "正在思考…" : "思考过程"}
      </button>
      {isOpen && (
        <div className="riziro-thinking mt-1.5 ml-1.5 border-l-2 border-border pl-4 text-muted-foreground">
          <MessageMarkdown isStreaming={isStreaming}>{children}</MessageMarkdown>
        </div>
      )}
    </section>
  );
}
