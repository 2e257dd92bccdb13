import type { MessagingPlatform } from "@riziro/shared/bots";
import type { ReactNode } from "react";
import { BotsPanel } from "./bots-panel";
import { FeishuPanel } from "./feishu/feishu-panel";
import { WeChatPanel } from "./wechat/wechat-panel";

/** What the settings show of each messaging platform. Where apps stand for bots, words are all that it adds. */
export const platformPanels: Readonly<Record<MessagingPlatform, ReactNode>> = {
  feishu: <FeishuPanel />,
  wechat: <WeChatPanel />,
  dingtalk: (
    <BotsPanel
      platform={{
        id: "dingtalk",
        introduction: "在钉钉里给机器人发消息，这台电脑上的 Agent 就会开始工作，并把结果发回聊天。",
        accountLabel: "Client ID",
        secretLabel: "Client Secret",
        guide:
          "在钉钉开放平台创建企业内部应用，为它添加机器人，消息接收模式选 Stream，然后发布。两项凭证在应用的“凭证与基础信息”里。",
      }}
    />
  ),
};
