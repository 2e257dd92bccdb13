/*
 * Chooses between the single column and the side-by-side layout and puts either one inside the
 * same `TimelinePlace`.
 */
import { lazy } from "react";
import { TimelinePlace } from "../timeline-place";
import type { ChatTimelineProps } from "./chat-timeline";
import { useHasLiveReply } from "./live-reply";

/**
 * Each layout is fetched when it is first drawn.
 */
const LoadedChatTimeline = lazy(() => import("./chat-timeline"));
const SideBySideTimeline = lazy(() => import("./side-by-side/side-by-side-timeline"));

/** The messages of a conversation, and the reply as it comes in. */
export function ChatTimeline({ isSideBySide, ...props }: ChatTimelineProps & { isSideBySide: boolean }) {
  // The key remounts all below when the conversation changes, so no component state carries over.
  return (
    <TimelinePlace key={props.conversationId} isGrowing={useHasLiveReply(props.replyAtom)}>
      {isSideBySide ? <SideBySideTimeline {...props} /> : <LoadedChatTimeline {...props} />}
    </TimelinePlace>
  );
}
