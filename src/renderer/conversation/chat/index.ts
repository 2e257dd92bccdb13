export { ChatToolbar } from "./chat-toolbar";
export { ChatView } from "./chat-view";
export { GlobalChatListeners } from "./state/chat-listeners";
export { modelOf } from "./model-state";
export { sendDraft } from "./sending/send-draft";
export { chatStateOf, chatStates } from "./state/chat-state";
export { foundMessageAtom } from "./navigation/found-message";
