// How conversations and agent sessions are shown.

export type { AgentActions } from "./agent/agent-timeline-props";
export { AgentTimeline } from "./agent/lazy-agent-timeline";
export { MessageControlsContext } from "./agent/rows/message-controls";
export type {
  MessageControls,
  PassageControlProps,
  PromptControlProps,
  TurnControlProps,
} from "./agent/rows/message-controls";
export { ChatTimeline } from "./chat/lazy-chat-timeline";
export { noReplyAtom, type LiveReply } from "./chat/live-reply";
export type { MessageActions } from "./chat/message/message-actions";
export { fileAtAddress } from "./files/file-names";
export { IsFileContext } from "./markdown/is-file";
export { Markdown } from "./markdown/lazy-markdown";
export { WikilinkNavigationContext } from "./markdown/wiki-links";
export { formatMessageTime } from "./message/message-time";
export { LaterMessagesLoader } from "./navigation/later-messages-loader";
export { focusRevealedMessage, MessageRevealer, revealRequestAtom } from "./navigation/message-revealer";
export { SessionMinimap } from "./navigation/session-minimap";
export { StickyUserMessageBanner } from "./navigation/sticky-user-message";
export { canQuoteAt, quoteFile, quotePassage } from "./quotes/quote-passage";
export { requestFollowAtom } from "./scroller/follow-count";
export { recordSentUserMessage, renameUserMessage } from "./scroller/pop-in";
export { tellMessage } from "./scroller/message-keys";
export { WelcomeEmptyState } from "./welcome/welcome-empty-state";
export { ChangePreview } from "./tools/lazy-change-preview";
export { useElapsedSeconds } from "./message/use-elapsed-seconds";
