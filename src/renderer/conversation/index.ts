export { ChatView } from "./chat-view";
export { LiveReplies } from "./live-replies-follower";
