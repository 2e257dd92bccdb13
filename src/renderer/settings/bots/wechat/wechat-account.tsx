/*
 * Shows the WeChat login and lets the person scan, edit, switch or log out. Bridge state and
 * config are loaded together and kept in WeChatAccount, which picks a skeleton, the login code,
 * the account row or an empty state from them. The actions call the host and never write that
 * state themselves; it is replaced only by what a load brings.
 */
import type { WeChatBridgeState, WeChatConfig } from "@riziro/shared/messages";
import { LogOut, Pencil, QrCode } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { followHost } from "../../../lib/follow-host";
import { useAction } from "../../../lib/use-action";
import { AskingFirst } from "../../../ui/asking-first";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";
import { IconButton } from "../../../ui/icon-button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { SkeletonRows } from "../../../ui/skeleton";
import { Switch } from "../../../ui/switch";
import { ConnectionDot, labelOfConnection } from "../connection-status";
import { weChat, weChatConnection } from "../platforms";
import { RefusedSenders } from "../refused-senders";
import { LoginCode } from "./login-code";
import { WeChatForm } from "./wechat-form";

interface Account {
  state: WeChatBridgeState;
  config: WeChatConfig;
}

/**
 * Both reads run side by side, and if either fails there is no result at all, so a new state is
 * never paired with an old config.
 */
async function loadAccount(): Promise<Account> {
  const [state, config] = await Promise.all([desktopAPI.getWeChatStatus(), desktopAPI.getWeChatConfig()]);
  return { state, config };
}

/** The one account: its login, whether it answers, and who may write to it. */
export function WeChatAccount() {
  // Null until the first load has come, which shows as a skeleton and not as a missing login.
  const [account, setAccount] = useState<Account | null>(null);
  // What followHost returns goes to React as the effect's cleanup, and the empty dependency list
  // keeps it to one subscription for each mounting.
  useEffect(
    () =>
      followHost<Account>({
        name: "微信账号",
        load: loadAccount,
        // A change of status leads to a full load and not just to a new state, because the login
        // is judged by the config.
        subscribe: (_, reload) => desktopAPI.onWeChatStatusChanged(reload),
        take: setAccount,
      }),
    [],
  );
  const logIn = useAction("微信没能登录", () => desktopAPI.startWeChatLogin());
  // Judged by stored credentials, not by the connection, so an account with a connection error
  // keeps its row. A scan under way is checked before this, and so the code also replaces the row
  // when someone scans again.
  const isLoggedIn = Boolean(account?.config.credentials);
  return (
    <SettingGroup
      title="微信账号"
      description={weChat.introduction}
      actions={
        <Button
          kind={account && !isLoggedIn ? "primary" : "ordinary"}
          icon={<QrCode />}
          isBusy={logIn.isBusy}
          onClick={() => logIn.run()}
        >
          {isLoggedIn ? "重新扫码" : "扫码登录"}
        </Button>
      }
    >
      {!account ? (
        <SkeletonRows count={1} />
      ) : account.state.status === "waiting_scan" || account.state.status === "scanned" ? (
        <LoginCode state={account.state} />
      ) : isLoggedIn ? (
        <AccountRow {...account} />
      ) : (
        <EmptyState
          title="还没有登录微信"
          description={account.state.errorMessage ?? "扫码的人可以通过微信指挥这台电脑：运行命令，读取和修改文件。"}
        />
      )}
    </SettingGroup>
  );
}

function AccountRow({ state, config }: Account) {
  const { enabled, allowedUserIds = [] } = config;
  // The form is mounted only while this is true, so each opening gets a new one with the config of
  // that moment.
  const [isEditing, setIsEditing] = useState(false);
  // Sends the switch alone, without the other settings on this page, which may be old. While it
  // runs, the switch shows the opposite of enabled: turning off an enabled account shows off at
  // once, and after a failure it goes back to on.
  const toggle = useAction("微信没能切换", async (next: boolean) => {
    await desktopAPI.saveWeChatConfig({ enabled: next });
  });
  // During a scan the panel shows the code and not this row, so the two scanning statuses that
  // would turn into "connecting" do not occur here.
  const connection = weChatConnection(state);
  // Counts the ids as people besides the one who scanned: two ids give "你和另外 2 人可以使用", an empty or
  // missing list gives the text for the scanner alone.
  const people = allowedUserIds.length > 0 ? `你和另外 ${allowedUserIds.length} 人可以使用` : "只有扫码的人可以使用";
  return (
    <>
      <SettingRow
        icon={<ConnectionDot status={connection} />}
        label="微信"
        description={
          connection === "error" && state.errorMessage ? (
            <span className="text-danger">{state.errorMessage}</span>
          ) : (
            `${labelOfConnection(connection)} · ${people}`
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
          action={() => desktopAPI.logoutWeChat()}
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
      <RefusedSenders platform="wechat" botId="wechat" botName="微信" senders={state.refusedSenders} />
      {isEditing && <WeChatForm config={config} onClose={() => setIsEditing(false)} />}
    </>
  );
}
