// How a conversation is shown. `ChatTimeline` takes its messages and the reply that is being written.

export { ChatTimeline } from "./lazy-chat-timeline";
export type { ChatTimelineProps } from "./chat-timeline";
export type { LiveReply, LiveReplyAtom } from "./live-reply";
export type { InlineEditResult, MessageActions } from "./message/message-actions";
export { requestFollowAtom } from "./scroller/follow-count";
export { recordSentUserMessage, renameUserMessage } from "./scroller/pop-in";
export { WelcomeEmptyState } from "./welcome/welcome-empty-state";
