/*
 * Renders the Feishu tool settings as two independent groups, one for the MCP server and one for
 * the command line tool. Each group reads its own status from the host and calls `reload` after a
 * change that can alter it, so what is shown comes from the host and not from local guesses. Both
 * share `useLogin`, which starts a login by one call but learns its outcome from a separate event
 * subscription, because the user finishes it in the browser. Results that carry a success flag and
 * a message go through `tell`, which turns them into a toast and hands the flag back for
 * branching.
 */
import type { ConnectionTestResult, LarkLoginEvent, LarkLoginStart } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { Download, LogIn, PlugZap, RefreshCw, Save } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { toast } from "../../../../lib/toast";
import { useAction } from "../../../../lib/use-action";
import { useHostData } from "../../../../lib/use-host-data";
import { currentWorkspaceIdAtom } from "../../../../state/agents";
import { coreNameAtom } from "../../../../state/core-target/core-target-atoms";
import { Button } from "../../../../ui/button";
import { ExternalLink } from "../../../../ui/external-link";
import { SecretInput } from "../../../../ui/secret-input";
import { Select } from "../../../../ui/select";
import { SettingGroup } from "../../../../ui/setting-group";
import { SettingRow } from "../../../../ui/setting-row";
import { StatusNotice } from "../../../../ui/status-notice";
import { Switch } from "../../../../ui/switch";
import { TextField } from "../../../../ui/text-field";
import { useBotPlaces } from "../use-bot-places";
import { inChinese } from "./lark-texts";

/**
 * Returns the flag so that a caller can show the result and decide on it in one expression, as
 * `save` and `install` do.
 */
function tell({ success, message }: ConnectionTestResult): boolean {
  if (success) toast.success(inChinese(message));
  else toast.error(inChinese(message));
  return success;
}

/** A login that goes on in the browser. */
function useLogin(
  start: () => Promise<LarkLoginStart>,
  stop: () => Promise<void>,
  subscribe: (listener: (event: LarkLoginEvent) => void) => () => void,
  ended: () => void,
) {
  // Set only while there is a page to open. It is cleared when the login ends or is cancelled,
  // which also removes the link.
  const [address, setAddress] = useState<{ url: string; text: string }>();
  const [isWaiting, setIsWaiting] = useState(false);
  // The listener stays attached independently of `begin`, so it also hears a login that was
  // started before this component mounted. A new identity of `subscribe` or `ended` makes the
  // effect unsubscribe and subscribe again.
  useEffect(
    () =>
      subscribe(({ type, authorizationUrl, message }) => {
        // A "url" event only replaces the link and leaves the waiting state alone. Each other type
        // ends the login, and only "completed" is shown as a success.
        if (type === "url") return setAddress({ url: authorizationUrl!, text: inChinese(message) });
        setIsWaiting(false);
        setAddress(undefined);
        tell({ success: type === "completed", message });
        // Runs for failed logins too, so the status is read again however the login ended.
        ended();
      }),
    [subscribe, ended],
  );
  const begin = useAction("授权没能开始", async () => {
    const { started, authorizationUrl, message } = await start();
    // These settings were closed meanwhile, and the login has gone on.
    const isWaitingAlready = message.endsWith("already running");
    // A login that is already running counts as waiting although `started` is false. With
    // `started` false and a message ending in "already running", the button stays busy, cancelling
    // is offered and the error toast below is skipped.
    setIsWaiting(started || isWaitingAlready);
    // The start call may already bring the address. If it doesn't, the link appears with the first
    // "url" event.
    if (authorizationUrl) setAddress({ url: authorizationUrl, text: "在浏览器中完成授权" });
    if (!started && !isWaitingAlready && message) toast.error(inChinese(message));
  });
  // The local state is reset only after `stop` has resolved. If it rejects, the link and the
  // cancel button stay, so the user can try again.
  const cancel = useAction("授权没能取消", async () => {
    await stop();
    setIsWaiting(false);
    setAddress(undefined);
  });
  // `begin.isBusy` covers the time between the click and the answer of `start`, before the local
  // flag is set.
  return { address, isWaiting: isWaiting || begin.isBusy, begin, cancel };
}

/** Feishu's documents and calendars for agents, through the programs of its makers. */
export function LarkTools() {
  return (
    <div className="flex flex-col gap-6">
      <LarkServer />
      <LarkCommand />
    </div>
  );
}

function LarkServer() {
  const { value: status, failure, isLoading, reload } = useHostData("Lark MCP", desktopAPI.getLarkMcpStatus);
  const workspaceId = useAtomValue(currentWorkspaceIdAtom);
  // The server's programs and logins are on this computer, whichever Core the window shows.
  const workspaces = useBotPlaces().workspaces.filter(({ archived }) => !archived);
  const coreName = useAtomValue(coreNameAtom);
  // Undefined until the user picks a workspace, so that the selection follows the window's current
  // workspace until then.
  const [chosenId, setChosenId] = useState<string>();
  const find = (wanted: string | null | undefined) => workspaces.find(({ id }) => id === wanted);
  // The pick wins, then the window's workspace, then the first in the list. An id that is archived
  // or not on this computer isn't found and falls through; with an empty list the result is
  // undefined.
  const workspace = find(chosenId) ?? find(workspaceId) ?? workspaces[0];
  // Undefined means untouched, and the field then shows the stored id. A field the user has
  // emptied holds an empty text, which `??` keeps, so the stored id doesn't jump back in.
  const [appId, setAppId] = useState<string>();
  // Starts empty even when a secret is stored; the placeholder says that one exists. Saving is
  // disabled until something is typed here.
  const [appSecret, setAppSecret] = useState("");
  const login = useLogin(
    desktopAPI.startLarkMcpLogin,
    desktopAPI.cancelLarkMcpLogin,
    desktopAPI.onLarkMcpLoginEvent,
    reload,
  );
  const save = useAction("凭据没能保存", async () => {
    const input = { appId: appId ?? status?.appId ?? "", appSecret };
    // A refused save returns here, so the typed secret stays in the field for another try.
    if (!tell(await desktopAPI.saveLarkMcpCredentials(input))) return;
    setAppSecret("");
    reload();
  });
  const test = useAction("连接没能测试", async () => void tell(await desktopAPI.testLarkMcpConnection()));
  const toggle = useAction("没能切换", async (isOn: boolean) => {
    const change = isOn ? desktopAPI.enableLarkMcpForWorkspace : desktopAPI.disableLarkMcpForWorkspace;
    // The assertion holds because the switch is disabled without a workspace. The host is told the
    // slug, while the select works with the id.
    tell(await change(workspace!.slug));
    reload();
  });
  // The comparison with `true` turns the undefined of a status that isn't loaded into false. The
  // switch stays usable for a workspace that is on even when no credentials are configured, so it
  // can still be turned off.
  const isOn = workspace !== undefined && status?.enabledWorkspaceSlugs.includes(workspace.slug) === true;
  // Must stay below the hooks above, since React needs the same hooks in the same order on each
  // render.
  if (!status) return <StatusNotice isLoading={isLoading} message={failure ?? "正在读取…"} onRetry={reload} />;
  return (
    <SettingGroup title="官方 Lark MCP" description="让一个工作区的 Agent 读写飞书文档、多维表格和日历。">
      <div className="flex flex-col gap-3 p-4">
        <TextField label="App ID" value={appId ?? status.appId ?? ""} onChange={setAppId} />
        <SecretInput
          label="App Secret"
          placeholder={status.isConfigured ? "已保存，填写后替换" : ""}
          value={appSecret}
          onChange={setAppSecret}
        />
        <div className="flex flex-wrap gap-2">
          <Button icon={<Save />} isBusy={save.isBusy} disabled={!appSecret} onClick={() => save.run()}>
            保存凭据
          </Button>
          <Button
            icon={<LogIn />}
            isBusy={login.isWaiting}
            disabled={!status.isConfigured}
            onClick={() => login.begin.run()}
          >
            用户授权
          </Button>
          {login.isWaiting && <Button onClick={() => login.cancel.run()}>取消授权</Button>}
          <Button icon={<PlugZap />} isBusy={test.isBusy} disabled={!status.isConfigured} onClick={() => test.run()}>
            测试连接
          </Button>
        </div>
        {login.address && <ExternalLink href={login.address.url}>{login.address.text}</ExternalLink>}
      </div>
      <SettingRow
        label="启用的工作区"
        description={coreName && `只供这台电脑上的 Agent 使用，「${coreName}」上的不能使用。`}
      >
        <Select
          aria-label="使用 Lark MCP 的工作区"
          placeholder="还没有工作区"
          disabled={toggle.isBusy}
          options={workspaces.map(({ id, name: label }) => ({ value: id, label }))}
          value={workspace?.id ?? null}
          onChange={setChosenId}
        />
        <Switch
          aria-label="在这个工作区启用 Lark MCP"
          checked={isOn}
          isBusy={toggle.isBusy}
          disabled={!workspace || (!status.isConfigured && !isOn)}
          onChange={toggle.run}
        />
      </SettingRow>
    </SettingGroup>
  );
}

function LarkCommand() {
  const { value: status, failure, isLoading, reload } = useHostData("Lark CLI", desktopAPI.getLarkCliStatus);
  // Uses its own start, cancel and event functions, so a login here doesn't touch the waiting
  // state of the MCP group.
  const login = useLogin(desktopAPI.startLarkLogin, desktopAPI.cancelLarkLogin, desktopAPI.onLarkLoginEvent, reload);
  const install = useAction("命令行工具没能安装", async () => {
    // Reads the status again only after a successful install, which is what swaps the install
    // button for the login button.
    if (tell(await desktopAPI.installLarkCli())) reload();
  });
  const auth = status?.auth;
  // Goes from the least known to the most: no status yet, not installed, then installed with its
  // login state. For version "1.2", state "logged_in" and label "A" the text is "1.2 · 已登录：A". A
  // missing `auth` or an unlisted state reads as not logged in.
  const about = !status
    ? (failure ?? "正在检查…")
    : !status.available
      ? status.canInstall
        ? "还没有安装"
        : "还没有安装；安装需要 Node.js"
      : `${status.version} · ${auth?.state === "logged_in" ? `已登录${auth.userLabel ? `：${auth.userLabel}` : ""}` : auth?.state === "reauthorization_required" ? "需要重新授权" : "未登录"}`;
  return (
    <SettingGroup title="官方命令行工具" description="Agent 用 lark-cli 命令操作飞书。">
      <SettingRow label="lark-cli" description={about}>
        <Button icon={<RefreshCw />} isBusy={isLoading} onClick={reload}>
          刷新
        </Button>
        {status?.available ? (
          <Button icon={<LogIn />} isBusy={login.isWaiting} onClick={() => login.begin.run()}>
            登录
          </Button>
        ) : (
          <Button
            icon={<Download />}
            disabled={!status?.canInstall}
            isBusy={install.isBusy}
            onClick={() => install.run()}
          >
            安装
          </Button>
        )}
        {login.isWaiting && <Button onClick={() => login.cancel.run()}>取消</Button>}
      </SettingRow>
      {login.address && (
        <p className="px-4 py-3 text-control">
          <ExternalLink href={login.address.url}>{login.address.text}</ExternalLink>
        </p>
      )}
    </SettingGroup>
  );
}
