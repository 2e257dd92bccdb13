import { ChevronRight } from "lucide-react";
import { Spinner } from "../../ui/spinner";
import { MessageMarkdown } from "../markdown/message-markdown";
import { useOpened } from "./use-opened";

interface ReasoningProps {
  id: string;
  children: string;
  isStreaming: boolean;
  isOpenAtFirst: boolean;
}

/** What the model thought before it answered. */
export function Reasoning({ id, children, isStreaming, isOpenAtFirst }: ReasoningProps) {
  const { isOpen, toggle } = useOpened(id, isOpenAtFirst);
  return (
    <section className="mb-2.5">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => toggle(currentTarget)}
        className="-ml-1 flex items-center gap-1.5 rounded-sm px-1 py-0.5 text-control text-muted-foreground transition-colors *:size-4 hover:text-foreground"
      >
        {isStreaming ? (
          <Spinner />
        ) : (
          <ChevronRight aria-hidden className={`transition-transform ${isOpen ? "rotate-90" : ""}`} />
        )}
        {isStreaming ? "正在思考…" : "思考过程"}
      </button>
      {isOpen && (
        <div className="riziro-thinking mt-1.5 mb-4 ml-1.75 border-l-2 border-border pl-3.25 text-muted-foreground">
          <MessageMarkdown id={id} isStreaming={isStreaming}>
            {children}
          </MessageMarkdown>
        </div>
      )}
    </section>
  );
}
