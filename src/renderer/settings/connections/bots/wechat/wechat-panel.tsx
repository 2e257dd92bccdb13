/*
 * Shows the single WeChat account and takes it through login, use and logout. The panel keeps no
 * copy of the account or the scan: actions go to the host, and `usePlatformBots` brings the new
 * state back, which selects the view. A running scan comes before the account, so scanning again
 * hides the account row until the scan is over.
 */
import type { BotScan, MessengerBot } from "@riziro/shared/messages";
import { LogOut, Pencil, QrCode } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useAction } from "../../../../lib/use-action";
import { AskingFirst } from "../../../../ui/asking-first";
import { Button } from "../../../../ui/button";
import { EmptyState } from "../../../../ui/empty-state";
import { IconButton } from "../../../../ui/icon-button";
import { SettingGroup } from "../../../../ui/setting-group";
import { SettingRow } from "../../../../ui/setting-row";
import { SkeletonRows } from "../../../../ui/skeleton";
import { StatusNotice } from "../../../../ui/status-notice";
import { Switch } from "../../../../ui/switch";
import { ChatBindings } from "../chat-bindings";
import { ConnectionDot, labelOfConnection } from "../../connection-status";
import { RefusedSenders } from "../refused-senders";
import { usePlatformBots } from "../use-platform-bots";
import { WeChatForm } from "./wechat-form";

/**
 * Shown both before the first login and beside the code, so it can be read before anyone scans.
 */
const WARNING = "扫码的人可以通过微信指挥这台电脑：运行命令，读取和修改文件，使用工作区在内置浏览器里登录的账号。";

/** The one account: its login, whether it answers, who may write to it, and its chats. */
export function WeChatPanel() {
  const { value } = usePlatformBots("wechat");
  // The defaults cover a value that isn't loaded and an empty list; `account` is undefined in both
  // cases. The view below therefore tests `value` first, to show a skeleton and not the claim that
  // nobody is logged in. A scan with a `failure` counts as over, and without an account its text
  // replaces the warning.
  const { bots: [account] = [], scan } = value ?? {};
  // The result is dropped, because the code and the progress arrive through `scan`.
  const logIn = useAction("微信没能登录", async () => void (await desktopAPI.startBotScan("wechat")));
  return (
    <div className="flex flex-col gap-6">
      <SettingGroup
        title="微信账号"
        description="用微信扫码登录后，在微信里发消息，这台电脑上的 Agent 就会开始工作，并把结果发回聊天。"
        actions={
          <Button
            kind={value && !account ? "primary" : "ordinary"}
            icon={<QrCode />}
            isBusy={logIn.isBusy}
            onClick={() => logIn.run()}
          >
            {account ? "重新扫码" : "扫码登录"}
          </Button>
        }
      >
        {!value ? (
          <SkeletonRows count={1} />
        ) : scan && scan.failure === undefined ? (
          <LoginCode {...scan} />
        ) : account ? (
          <AccountRow account={account} />
        ) : (
          <EmptyState title="还没有登录微信" description={scan?.failure ?? WARNING} />
        )}
      </SettingGroup>
      <ChatBindings platform="wechat" />
    </div>
  );
}

function LoginCode({ code, progress = "用微信「扫一扫」登录" }: BotScan) {
  // Changes nothing locally. This view goes when the host reports a state without a running scan.
  const cancel = useAction("没能取消", () => desktopAPI.cancelBotScan("wechat"));
  // The scan exists before its code does, so this covers the wait in between. A code without a
  // picture is handled separately below.
  if (!code) return <StatusNotice isLoading message="正在向微信申请二维码…" />;
  return (
    <div className="flex flex-col items-center gap-3 p-4 text-center text-control">
      {code.picture ? (
        // A camera needs the light ground also in the dark.
        <img src={code.picture} alt="微信登录二维码" width={240} className="rounded-md bg-white" />
      ) : (
        <p className="py-8">二维码没能生成</p>
      )}
      <p role="status">{progress}</p>
      <p className="text-caption text-muted-foreground">{WARNING}</p>
      <Button isBusy={cancel.isBusy} onClick={() => cancel.run()}>
        取消
      </Button>
    </div>
  );
}

function AccountRow({ account }: { account: MessengerBot }) {
  const { id, enabled, status, errorMessage, ownerId } = account;
  // The form is mounted only while this is true, so each opening starts with fresh edits.
  const [isEditing, setIsEditing] = useState(false);
  // While the save runs, the switch shows the opposite of `enabled`, which is the state asked for.
  // Turning off an enabled account shows "off" at once; if the save fails, the switch falls back
  // to the unchanged `enabled`.
  const toggle = useAction("微信没能切换", async (next: boolean) => {
    await desktopAPI.saveBot("wechat", { id, enabled: next });
  });
  // The owner may be among the allowed ids but is counted as "you" and isn't offered for editing
  // in the form. With owner "o" and the allowed ids "o", "a" and "b", two others remain and the
  // text speaks of you and 2 more.
  const others = account.allowedUserIds.filter((userId) => userId !== ownerId);
  const people = others.length > 0 ? `你和另外 ${others.length} 人可以使用` : "只有扫码的人可以使用";
  return (
    <>
      <SettingRow
        icon={<ConnectionDot status={status} />}
        label="微信"
        description={
          status === "error" && errorMessage ? (
            <span className="text-danger">{errorMessage}</span>
          ) : (
            `${labelOfConnection(status)} · ${people}`
          )
        }
      >
        <IconButton label="编辑微信设置" tooltip="编辑" icon={<Pencil />} onClick={() => setIsEditing(true)} />
        <AskingFirst
          title="退出微信登录？"
          description="这台电脑不再接收微信消息，再次使用需要重新扫码。已有的会话保留。"
          confirmLabel="退出登录"
          tone="danger"
          failure="微信没能退出"
          action={async () => void (await desktopAPI.removeBot("wechat", id))}
        >
          {(ask) => (
            <IconButton label="退出微信登录" tooltip="退出登录" tone="danger" icon={<LogOut />} onClick={ask} />
          )}
        </AskingFirst>
        <Switch
          aria-label="启用微信"
          checked={toggle.isBusy ? !enabled : enabled}
          isBusy={toggle.isBusy}
          onChange={toggle.run}
        />
      </SettingRow>
      <RefusedSenders platform="wechat" bot={account} />
      {isEditing && <WeChatForm account={account} others={others} onClose={() => setIsEditing(false)} />}
    </>
  );
}
