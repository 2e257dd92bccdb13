// How a conversation is shown. `ChatTimeline` takes its messages and the reply that is being written.

export { ChatTimeline } from "./chat/lazy-chat-timeline";
export type { ChatTimelineProps } from "./chat/chat-timeline";
export { noReplyAtom, type LiveReply, type LiveReplyAtom } from "./chat/live-reply";
export type { InlineEditResult, MessageActions } from "./message/message-actions";
export { LaterMessagesLoader } from "./navigation/later-messages-loader";
export { MessageRevealer, revealRequestAtom } from "./navigation/message-revealer";
export { SessionMinimap } from "./navigation/session-minimap";
export { requestFollowAtom } from "./scroller/follow-count";
export { recordSentUserMessage, renameUserMessage } from "./scroller/pop-in";
export { WelcomeEmptyState } from "./welcome/welcome-empty-state";
