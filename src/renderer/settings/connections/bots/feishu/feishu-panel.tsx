/*
 * Puts the Feishu page together: the bot list with the connection card as its head, then the
 * optional parts, of which the tools and the bindings sit in disclosures. The panel's only state
 * is whether the scan dialog is open, which the card sets and the dialog clears.
 */
import { useState } from "react";
import { Disclosure } from "../../../../ui/disclosure";
import type { AppPlatform } from "../bot-form";
import { BotList } from "../bots-panel";
import { CapabilitySession } from "./capability-session";
import { ConnectionCard } from "./connection-card";
import { FeishuBindings } from "./feishu-bindings";
import { LarkTools } from "./lark-tools";
import { PermissionGuide } from "./permission-guide";
import { ScanDialog } from "./scan-dialog";
import { SessionMirror } from "./session-mirror";

/**
 * The shared bot form and list take their texts from here, and hasOwnModel makes the form offer a
 * default model.
 */
const feishu: AppPlatform = {
  id: "feishu",
  introduction: "在飞书里给机器人发消息，这台电脑上的 Agent 就会开始工作，进展和结果显示在聊天的卡片里。",
  accountLabel: "App ID",
  secretLabel: "App Secret",
  hasOwnModel: true,
  guide:
    "在飞书开放平台创建企业自建应用，为它添加机器人，订阅方式选长连接，订阅“接收消息”事件，然后发布。两项凭证在应用的“凭证与基础信息”里。",
};

/** Feishu makes a bot for whoever scans a code, and everything else is for those who want more. */
export function FeishuPanel() {
  // The dialog is mounted only while this is true, so each scan starts with fresh state.
  const [isScanning, setIsScanning] = useState(false);
  return (
    <div className="flex flex-col gap-6">
      <BotList
        platform={feishu}
        renderHead={(bots) => <ConnectionCard {...bots} onScan={() => setIsScanning(true)} />}
      />
      {isScanning && <ScanDialog onClose={() => setIsScanning(false)} />}
      <SessionMirror />
      <CapabilitySession />
      <PermissionGuide />
      <Disclosure title="官方 Lark MCP 和命令行工具">
        <LarkTools />
      </Disclosure>
      <Disclosure title="绑定管理">
        <FeishuBindings />
      </Disclosure>
    </div>
  );
}
