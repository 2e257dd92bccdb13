/*
 * Heads the Feishu page with the state of the connection, the steps to a first bot, and buttons to
 * scan, to test and to enter an existing bot. The bots, add and reload come from the list below
 * it, and onScan from the panel; the card itself keeps nothing but the last test's result. It
 * picks one bot to speak for all, and the badge, the name and the test go by that bot.
 */
import type { ConnectionTestResult } from "@riziro/shared/messages";
import { KeyRound, PlugZap, QrCode, RefreshCw } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useAction } from "../../../../lib/use-action";
import { Badge } from "../../../../ui/badge";
import { Button } from "../../../../ui/button";
import { SettingGroup } from "../../../../ui/setting-group";
import { TestResult } from "../../../../ui/test-result";
import type { BotsView } from "../bots-panel";
import { labelOfConnection } from "../../connection-status";

/**
 * The numbers on the page come from the position here, and the titles serve as React keys, so they
 * must differ from each other.
 */
const steps = [
  ["扫码创建", "用飞书扫一扫完成授权"],
  ["自动启动", "Riziro 自动保存并连接"],
  ["开始使用", "在飞书搜索 Bot 并发消息"],
] as const;

interface ConnectionCardProps extends BotsView {
  onScan(): void;
}

export function ConnectionCard({ bots, add, reload, onScan }: ConnectionCardProps) {
  const [result, setResult] = useState<ConnectionTestResult | null>(null);
  const connected = bots.find(({ status }) => status === "connected");
  // A connected bot goes first, then the first one with an account, since the test needs an
  // account. Of a bot without account, one with a failing connection and a connected one, the
  // third is taken; without the third, the second.
  const shown = connected ?? bots.find(({ account }) => account);
  const test = useAction("连接没能测试", async () => {
    // Cleared first, so an older result stands neither beside a running test nor after one that
    // throws.
    setResult(null);
    // The card has no secret at hand and passes an empty one, as the form does for a stored bot
    // whose secret was not typed again.
    if (shown) setResult(await desktopAPI.testBot("feishu", shown.account, ""));
  });
  // A bot that is shown but not connected gets the warning tone whatever its status, and the label
  // tells which status it is. Bots that all lack an account count as no connection.
  const [tone, state] = connected
    ? (["success", "已连接，可以开始使用"] as const)
    : shown
      ? (["warning", labelOfConnection(shown.status)] as const)
      : (["neutral", "还没有连接飞书 Bot"] as const);
  return (
    <SettingGroup
      title="连接飞书"
      description="扫码创建一个 Bot，Riziro 会自动保存并启动。完成后直接在飞书里发消息即可。"
      actions={
        <Button aria-label="刷新飞书连接状态" icon={<RefreshCw />} onClick={reload}>
          刷新
        </Button>
      }
    >
      <div className="flex flex-col gap-4 p-4">
        <div className="flex flex-col gap-1">
          <p className="flex flex-wrap items-center gap-2 text-control font-medium">
            飞书 Bot <Badge tone={tone}>{state}</Badge>
          </p>
          <p className="text-caption text-muted-foreground">
            {shown ? `当前 Bot：${shown.name}` : "无需填写 App ID 或 App Secret"}
          </p>
        </div>
        <ol aria-label="飞书接入步骤" className="grid gap-2 sm:grid-cols-3">
          {steps.map(([title, text], place) => (
            <li key={title} className="flex gap-2.5 rounded-md bg-muted/50 px-3 py-2.5">
              <span aria-hidden className="text-control font-semibold text-primary">
                {place + 1}
              </span>
              <span className="min-w-0">
                <span className="block text-control font-medium">{title}</span>
                <span className="block text-caption text-muted-foreground">{text}</span>
              </span>
            </li>
          ))}
        </ol>
        <div className="flex flex-wrap gap-2">
          <Button kind="primary" icon={<QrCode />} onClick={onScan}>
            {bots.length > 0 ? "再创建一个 Bot" : "扫码创建飞书 Bot"}
          </Button>
          <Button icon={<PlugZap />} disabled={!shown} isBusy={test.isBusy} onClick={() => test.run()}>
            {test.isBusy ? "测试中…" : "测试连接"}
          </Button>
          <Button icon={<KeyRound />} onClick={add}>
            使用已有 Bot
          </Button>
        </div>
        {result && <TestResult {...result} />}
      </div>
    </SettingGroup>
  );
}
