/*
 * Draws the assistant's reply from an atom while it is being written, and in its place the
 * children when there is nothing to show. The atom's value decides which parts appear: tool
 * activity, then reasoning, then the answer, with a waiting line until either kind of text
 * arrives. Both the article and its Markdown take their id from the run, with "live:" in front.
 */
import type { ChatToolActivity } from "@riziro/shared/messages";
import { useAtomValue, type Atom } from "jotai";
import type { ReactNode } from "react";
import { Spinner } from "../ui/spinner";
import { MessageMarkdown } from "./markdown/message-markdown";
import { AuthorRow } from "./message/author-row";
import { Reasoning } from "./message/reasoning";
import { ToolActivitySummary } from "./message/tool-summary";
import { useElapsedSeconds } from "./message/use-elapsed-seconds";

/** The reply that is being written, or has just been and is not yet among the messages. */
export interface LiveReply {
  runId: string;
  streaming: boolean;
  /**
   * The first piece of this also ends the streaming state of the reasoning, even while the run
   * goes on.
   */
  content: string;
  reasoning: string;
  model?: string;
  toolActivities: readonly ChatToolActivity[];
  startedAt: number;
}

export type LiveReplyAtom = Atom<LiveReply | null | undefined>;

interface LiveReplyViewProps {
  replyAtom: LiveReplyAtom;
  /** Shown while there is no reply. */
  children?: ReactNode;
}

/** Reads the reply by itself, so that a piece of text redraws nothing else. */
export function LiveReplyView({ replyAtom, children }: LiveReplyViewProps) {
  const reply = useAtomValue(replyAtom);
  // A reply that has stopped without content or reasoning gives way to the children, even if it
  // has tool activities. One that is streaming is drawn while still empty, so that the waiting
  // line can show.
  if (!reply || !(reply.streaming || reply.content || reply.reasoning)) return children;
  const { runId, streaming, content, reasoning, model, toolActivities, startedAt } = reply;
  return (
    <article data-message-id={`live:${runId}`} data-message-role="assistant" aria-busy={streaming}>
      <AuthorRow model={model} time={startedAt} />
      <ToolActivitySummary activities={toolActivities} isStreaming={streaming} startedAt={startedAt} />
      {reasoning.trim() && <Reasoning isStreaming={streaming && !content}>{reasoning}</Reasoning>}
      {content && (
        <MessageMarkdown id={`live:${runId}`} isStreaming={streaming}>
          {content}
        </MessageMarkdown>
      )}
      {streaming && !content && !reasoning.trim() && <Waiting since={startedAt} />}
    </article>
  );
}

/**
 * Counts from the start of the reply, not from its own mounting. At 0 seconds the number is left
 * out.
 */
function Waiting({ since }: { since: number }) {
  const seconds = useElapsedSeconds(true, since);
  return (
    <p role="status" className="flex items-center gap-1.5 text-control text-muted-foreground tabular-nums">
      <span className="flex *:size-4">
        <Spinner />
      </span>
      正在等待回复{seconds > 0 && `（${seconds} 秒）`}
    </p>
  );
}
