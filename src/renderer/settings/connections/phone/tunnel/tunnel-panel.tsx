/*
 * Leads through connecting by way of the person's own server: enter its address, run the
 * deployment commands there, then start the tunnel. useTunnel supplies the status, the settings
 * being edited and the actions; useReach tells whether the running tunnel can be reached from
 * outside. Those two are separate, because a tunnel process can run while phones still can't get
 * through. The less common settings are in TunnelDetails, which works on the same tunnel object.
 */
import type { TunnelSettings } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { BookOpen } from "lucide-react";
import { notePlace } from "../../../../lib/hands";
import { openHere } from "../../../../state";
import { leadBelowSettings } from "../../../../state/settings/settings-dialog";
import { Badge } from "../../../../ui/badge";
import { Button } from "../../../../ui/button";
import { Disclosure } from "../../../../ui/disclosure";
import { Notice } from "../../../../ui/notice";
import { SettingGroup } from "../../../../ui/setting-group";
import { SettingRow } from "../../../../ui/setting-row";
import { StatusNotice } from "../../../../ui/status-notice";
import { Switch } from "../../../../ui/switch";
import { TextField } from "../../../../ui/text-field";
import { TunnelDetails } from "./tunnel-details";
import { useReach } from "./use-reach";
import { useTunnel } from "./use-tunnel";

/** For people with a server of their own, step by step. */
export function TunnelPanel({ isServiceRunning }: { isServiceRunning: boolean }) {
  const tunnel = useTunnel();
  const store = useStore();
  const { status, settings, isBusy, isReady, act, prepare, change } = tunnel;
  // Asks about a certain process: null while the tunnel is stopped, and a restart under another
  // pid makes it a new question.
  const { reach, askAgain } = useReach(status?.running ? status.pid : null);
  // Before the first status there is either a failure to retry or nothing at all. The code below
  // can rely on status being present.
  if (!status) {
    const { failure, isLoading, reload } = tunnel;
    return failure ? <StatusNotice message={failure} isLoading={isLoading} onRetry={reload} /> : null;
  }
  // The number of days is null when there is nothing to warn about. Below zero reads as expired,
  // while 0 still counts as a day left: -1 gives "已经过期" and 0 gives "还有 0 天".
  const { running, error, serverCertificateDaysLeft: certificateDaysLeft } = status;
  function openGuide(): void {
    openHere(store, { type: "frp-guide" }, notePlace());
    leadBelowSettings(store);
  }
  // At most one of the three steps has the primary button, and it marks what to do next: prepare
  // until isReady, then copy the commands while the server is behind, then start. The last button
  // can always disconnect a running tunnel, even if the phone service has been turned off; the
  // conditions apply to starting. When the tunnel is not reachable, the badge gives way to the
  // notice with its retry. Switching automatic connection passes the new value along with the
  // call, as "start" for a running tunnel and as "save" otherwise.
  return (
    <SettingGroup
      title="通过自己的云服务器"
      description="适合大多数家庭网络。手机的消息经服务器转到这台电脑；服务器需要有公网 IP，系统是 Linux。"
      actions={
        <Button size="small" icon={<BookOpen />} onClick={openGuide}>
          看教程
        </Button>
      }
    >
      <SettingRow label="1. 填写服务器" description="服务器的公网 IP，在云服务商的控制台里能看到，例如 203.0.113.7">
        <TextField
          aria-label="服务器地址"
          value={settings.serverAddr}
          onChange={(serverAddr) => change({ serverAddr })}
        />
        <Button
          kind={isReady ? "ordinary" : "primary"}
          isBusy={prepare.isBusy}
          disabled={!settings.serverAddr.trim() || isBusy}
          onClick={() => prepare.run()}
        >
          准备
        </Button>
      </SettingRow>
      <SettingRow
        label="2. 在服务器上运行部署指令"
        description="复制后粘贴到服务器的终端里，按回车。内含密钥，不要发给别人。"
      >
        <Button
          kind={isReady && tunnel.isServerBehind ? "primary" : "ordinary"}
          disabled={!isReady || isBusy}
          onClick={() => act.run("deployment-instructions")}
        >
          复制部署指令
        </Button>
        <Button kind="quiet" disabled={!isReady || isBusy} onClick={() => act.run("export")}>
          导出文件
        </Button>
      </SettingRow>
      {certificateDaysLeft !== null && (
        <div className="p-3">
          <Notice tone="warning">
            {certificateDaysLeft < 0 ? "服务器的证书已经过期" : `服务器的证书还有 ${certificateDaysLeft} 天过期`}
            ，过期后手机不能从外面连接。请再复制一次部署指令，在服务器上运行。手机不用重新扫码。
          </Notice>
        </div>
      )}
      <SettingRow
        label="3. 开始连接"
        description={
          isServiceRunning ? "接通后，上面的二维码会带上这个地址，手机重新扫码即可。" : "请先开启上面的手机连接。"
        }
      >
        {running && reach !== "unreached" && (
          <Badge tone={reach === "reached" ? "primary" : "neutral"}>
            {reach === "reached" ? "已接通" : "正在确认…"}
          </Badge>
        )}
        <Button
          kind={isReady && !tunnel.isServerBehind && !running ? "primary" : "ordinary"}
          isBusy={act.isBusy}
          disabled={!running && (!isReady || !isServiceRunning)}
          onClick={() => act.run(running ? "stop" : "start")}
        >
          {running ? "断开" : "开始连接"}
        </Button>
      </SettingRow>
      {(error || (running && reach === "unreached")) && (
        <div className="p-3">
          <Notice
            tone="danger"
            title="手机还不能从外面连接"
            actions={running && <Button onClick={askAgain}>再试一次</Button>}
          >
            {error && <p>{error}</p>}
            <p>{whyUnreached(settings)}</p>
          </Notice>
        </div>
      )}
      {isReady && (
        <SettingRow label="自动接通" description="手机连接开启时自动接通，断了会一直重试">
          <Switch
            checked={settings.startOnLaunch}
            isBusy={act.isBusy}
            onChange={(startOnLaunch) => act.run(running ? "start" : "save", { ...settings, startOnLaunch })}
          />
        </SettingRow>
      )}
      <div className="px-4 py-2">
        <Disclosure title="高级">
          <TunnelDetails tunnel={tunnel} isServiceRunning={isServiceRunning} />
        </Disclosure>
      </div>
    </SettingGroup>
  );
}

/**
 * Names the ports to open on the server. The control port is always one of them; the other depends
 * on the encryption. With serverPort 7000 and remotePort 7443 it says 7000 and 7443, but 7000 and
 * 443 in "system" mode, where phones come in over the standard HTTPS port.
 */
const whyUnreached = ({ publicMode, serverPort, remotePort }: TunnelSettings) =>
  `请确认部署指令已经在服务器上运行成功，并在云服务商的防火墙（安全组）里放行 TCP 端口 ${serverPort} 和 ${publicMode === "system" ? 443 : remotePort}。`;
