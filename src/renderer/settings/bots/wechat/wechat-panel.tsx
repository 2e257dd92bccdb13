/*
 * Stacks the WeChat account above the chat bindings, which get weChat as their platform.
 */
import { ChatBindings } from "../chat-bindings";
import { weChat } from "../platforms";
import { WeChatAccount } from "./wechat-account";

export function WeChatPanel() {
  return (
    <div className="flex flex-col gap-6">
      <WeChatAccount />
      <ChatBindings platform={weChat} />
    </div>
  );
}
