export { ChatToolbar } from "./chat-toolbar";
export { ChatView } from "./chat-view";
export { GlobalChatListeners } from "./state/chat-listeners";
export { LiveReplies } from "./live-replies-follower";
export { replyAtomOf } from "./live-replies";
export { chosenModel, listModelChoices } from "./model-choice";
