/*
 * Leads through a tunnel over the person's own server: prepare, deploy there, connect. The fields
 * show the host's config with the unsaved draft laid over it. Preparing hands both to the host and
 * empties the draft, and the later steps stay locked as long as a draft is left. Every command
 * goes through remoteFrp, and a status that comes back replaces the one shown.
 */
import type { TunnelSettings, TunnelStatus } from "@riziro/shared/messages";
import { useState } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { Badge } from "../../../ui/badge";
import { Button } from "../../../ui/button";
import { Notice } from "../../../ui/notice";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";
import { TextField } from "../../../ui/text-field";

const readStatus = () => desktopAPI.remoteFrp("status") as Promise<TunnelStatus>;

/**
 * The lowest layer of the form, for fields that neither the host's config nor the draft sets.
 */
const untouched = {
  ...{ serverAddr: "", serverPort: 7000, remotePort: 17_340, authToken: "", serverVersion: "", publicUrl: "" },
  ...{ startOnLaunch: false, trustedCaFile: "", publicMode: "pinned" as const },
};

/** For people with a server of their own, step by step. */
export function TunnelPanel({ isServiceRunning }: { isServiceRunning: boolean }) {
  const { value: status, failure, isLoading, reload, show } = useHostData("远程隧道", readStatus);
  // Holds only the fields edited since the last preparation, so a new status from the host can
  // change the others without overwriting what is being typed.
  const [draft, setDraft] = useState<Partial<TunnelSettings>>({});
  // Later spreads win: an address "a" in the config and "b" in the draft give "b". Before the
  // first status there are just the defaults and the draft.
  const settings = { ...untouched, ...status?.config, ...draft };
  // The default version is an empty string, which must count as none chosen; hence || and not ??.
  const version = settings.serverVersion || status?.recommendedVersion || "";

  // The kind of answer decides what happens: a string becomes a toast, an object becomes the new
  // status, and a missing answer changes nothing.
  const act = useAction("没能完成", async (action: string, input?: unknown) => {
    const answer = await desktopAPI.remoteFrp(action, input);
    if (typeof answer === "string") toast.success(answer);
    else if (answer) show(answer as TunnelStatus);
  });
  // The version has to be settled before generate, which receives it with the settings. The draft
  // is emptied only after generate has succeeded, so a failure up to there keeps the edits.
  const prepare = useAction("没能准备好", async () => {
    // Starts as the status on screen and gives way to the answer of the check when no version is
    // known yet. The comparison before the install therefore uses the fresher of the two: if it
    // reports the wanted version as installed, the install is skipped.
    let known = status;
    if (!version) known = (await desktopAPI.remoteFrp("check")) as TunnelStatus;
    const serverVersion = version || known?.recommendedVersion;
    await desktopAPI.remoteFrp("generate", { ...settings, serverVersion });
    setDraft({});
    if (known?.installedVersion !== serverVersion) await desktopAPI.remoteFrp("install", serverVersion);
    show(await readStatus());
    toast.success("已准备好，下一步在服务器上运行部署指令");
  });
  // Nothing is shown during the first read, and a notice with a retry once it has failed. This
  // return has to stay below the hooks, which must run in the same order on every render.
  if (!status) {
    return failure ? <StatusNotice message={failure} isLoading={isLoading} onRetry={reload} /> : null;
  }
  // Preparing and the other commands lock each other out, as both work on the same tunnel.
  const isBusy = act.isBusy || prepare.isBusy;
  // What has been changed has to be prepared first.
  const isReady =
    Object.keys(draft).length === 0 &&
    status.readiness === "tunnel_ready" &&
    status.installedVersion === status.config?.serverVersion;
  // Merges into the draft: an edited address followed by a new mode leaves both in it. Typing the
  // old value back still counts as a change, because isReady looks at the keys and not at the
  // values.
  const change = (changes: Partial<TunnelSettings>) => setDraft({ ...draft, ...changes });
  return (
    <SettingGroup
      title="通过自己的服务器连接"
      description="没有公网地址，但有一台云服务器时使用。手机的消息经服务器转到这台电脑。"
    >
      <SettingRow label="1. 填写服务器" description="服务器的公网 IP，例如 203.0.113.7">
        <TextField
          aria-label="服务器地址"
          value={settings.serverAddr}
          onChange={(serverAddr) => change({ serverAddr })}
        />
        <Button isBusy={prepare.isBusy} disabled={!settings.serverAddr.trim() || isBusy} onClick={() => prepare.run()}>
          准备
        </Button>
      </SettingRow>
      <SettingRow
        label="加密方式"
        description={
          settings.publicMode === "system"
            ? "服务器有域名，由它的证书加密"
            : "由这台电脑加密，服务器也看不到内容；不需要域名"
        }
      >
        <SegmentedChoice
          options={[
            { value: "pinned", label: "没有域名" },
            { value: "system", label: "有域名" },
          ]}
          value={settings.publicMode ?? "pinned"}
          onChange={(publicMode) => change({ publicMode })}
        />
      </SettingRow>
      {settings.publicMode === "system" && (
        <SettingRow label="公网 WSS 地址">
          <TextField
            placeholder="wss://phone.example.com/ws"
            value={settings.publicUrl ?? ""}
            onChange={(publicUrl) => change({ publicUrl })}
          />
        </SettingRow>
      )}
      <SettingRow label="2. 在服务器上运行部署指令" description="复制后粘贴到服务器的终端里。内含密钥，不要发给别人。">
        <Button disabled={!isReady || isBusy} onClick={() => act.run("deployment-instructions")}>
          复制部署指令
        </Button>
        <Button kind="quiet" disabled={!isReady || isBusy} onClick={() => act.run("export")}>
          导出文件
        </Button>
      </SettingRow>
      <SettingRow
        label="3. 开始连接"
        description={isServiceRunning ? "连接后请刷新二维码，手机扫码即带上这个地址。" : "请先开启上面的手机连接。"}
      >
        {status.running && <Badge tone="primary">运行中</Badge>}
        {status.running && (
          <Button kind="quiet" disabled={isBusy} onClick={() => act.run("test")}>
            测试
          </Button>
        )}
        <Button
          isBusy={act.isBusy}
          disabled={!status.running && (!isReady || !isServiceRunning)}
          onClick={() => act.run(status.running ? "stop" : "start")}
        >
          {status.running ? "断开" : "开始连接"}
        </Button>
      </SettingRow>
      {status.error && (
        <div className="p-3">
          <Notice tone="danger">{status.error}</Notice>
        </div>
      )}
    </SettingGroup>
  );
}
