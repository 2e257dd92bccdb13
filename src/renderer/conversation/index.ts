export { ChatToolbar } from "./chat-toolbar";
export { ChatView } from "./chat-view";
export { GlobalChatListeners } from "./state/chat-listeners";
