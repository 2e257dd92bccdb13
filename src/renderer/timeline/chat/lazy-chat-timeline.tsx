import { lazy, Suspense } from "react";
import type { ChatTimelineProps } from "./chat-timeline";

const LoadedChatTimeline = lazy(() => import("./chat-timeline"));
const SideBySideTimeline = lazy(() => import("./side-by-side/side-by-side-timeline"));

/**
 * The messages of a conversation, and the reply as it comes in. What it is made of is loaded with the first
 * conversation, so that a window opens without it.
 */
export function ChatTimeline({ isSideBySide, ...props }: ChatTimelineProps & { isSideBySide: boolean }) {
  return (
    <Suspense fallback={<div className="min-h-0 flex-1" />}>
      {isSideBySide ? <SideBySideTimeline key={props.conversationId} {...props} /> : <LoadedChatTimeline {...props} />}
    </Suspense>
  );
}
