export { collectAssistantText } from "./assistant-text";
export { groupPreviewText, LABELLED_SUBTYPES, systemStatusLabel } from "./group-text";
export * from "./message-groups";
export * from "./tool-summary";
export * from "./transcript";
export {
  isGoalNotice,
  isRelayedUserMessage,
  isSaidByOthers,
  isUserAuthoredMessage,
  unmarkedPromptText,
  userMessageTitleText,
} from "./user-text";
