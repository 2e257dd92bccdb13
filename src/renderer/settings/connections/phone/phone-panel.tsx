/*
 * Puts together the settings for connecting a phone: the main switch, notices about trouble,
 * pairing, and two folded sections for access from outside and for manual setup. The service
 * status from usePhoneService decides what is shown, and until it has arrived there are only
 * skeleton rows. Changes run through the hook's act, which is also handed down to the address and
 * port forms within phones, so the panel and its forms see the same busy name and status.
 */
import { useAtomValue } from "jotai";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useHostData } from "../../../lib/use-host-data";
import { pairedPhonesAtom } from "../../../state/settings/phone";
import { Badge } from "../../../ui/badge";
import { Button } from "../../../ui/button";
import { Disclosure } from "../../../ui/disclosure";
import { Notice } from "../../../ui/notice";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { SkeletonRows } from "../../../ui/skeleton";
import { Switch } from "../../../ui/switch";
import { AddressForm } from "./address-form";
import { ManualConnection } from "./manual-connection";
import { PairingPanel } from "./pairing-panel";
import { PortForm } from "./port-form";
import { TunnelPanel } from "./tunnel/tunnel-panel";
import { isFaulty, phoneServiceLabel } from "./service-label";
import { usePhoneService } from "./use-phone-service";

/** The person's phone: the service that it reaches, the code that it scans, and the phones that are known. */
export function PhonePanel() {
  const phones = usePhoneService();
  // Separate from the service status and possibly not loaded yet, in which case the count of
  // phones is left out.
  const paired = useAtomValue(pairedPhonesAtom);
  const { service, busy, problem, timedOut, act } = phones;
  if (!service) return <SkeletonRows count={2} />;
  const { running, enabled, addresses, publicEndpoint, port } = service;
  const isFault = isFaulty(service, timedOut);
  // The name of the running action serves as its key, so this text must stay equal to the name
  // that toggle gives to act.
  const isSwitching = busy === "切换";
  // Serves the switch and the retry button alike. Retrying asks for "on" although the service is
  // already enabled, which is why the target is passed in and not worked out by flipping enabled.
  const toggle = (isOn: boolean) =>
    act({
      name: "切换",
      failure: "切换移动模式失败",
      inline: "切换失败，保留上次读取的状态。请重试。",
      call: () => desktopAPI.setKelvoModeEnabled(isOn),
      done: () => toast.success(isOn ? "移动模式已开启" : "移动模式已关闭"),
    });
  // While switching, the switch already shows the state asked for. In a fault it keeps showing
  // enabled, since the retry button asks for "on" again and a flipped value would wrongly read as
  // off. The key on PairingPanel remounts it when codeKey changes, which discards its state and
  // the code it held. The first folded section starts open when an outside address is already in
  // use, the second when there is a fault.
  return (
    <div className="flex flex-col gap-6">
      <SettingGroup title="移动连接服务" description="在手机上查看 Agent 的进度，回答它的问题，发送消息或让它停下。">
        <SettingRow
          label="允许手机连接这台电脑"
          description={running ? reachText(addresses, port) : "开启后，同一个 Wi-Fi 里配对过的手机就能连接。"}
        >
          <Badge tone={isFault ? "danger" : running ? "primary" : "neutral"}>
            {phoneServiceLabel(service, timedOut)}
          </Badge>
          {running && !isFault && paired && (
            <span className="text-caption text-muted-foreground">{paired.length} 台设备已配对</span>
          )}
          <Switch checked={isSwitching && !isFault ? !enabled : enabled} isBusy={isSwitching} onChange={toggle} />
        </SettingRow>
      </SettingGroup>
      {isFault && (
        <Notice
          tone="danger"
          title="检查端口或重试启动"
          actions={
            <Button isBusy={isSwitching} onClick={() => toggle(true)}>
              重试启动
            </Button>
          }
        >
          {service.error || "手机连接服务还没有启动。"}
        </Notice>
      )}
      {service.warning && <Notice tone="warning">{service.warning}</Notice>}
      {problem && <Notice tone="danger">{problem}</Notice>}
      {running && <PairingPanel key={service.codeKey} />}
      {running && <PackageCode />}
      <Disclosure title="在外面也能连接" isSearched isOpenAtFirst={Boolean(publicEndpoint ?? service.manualOutside)}>
        <div className="flex flex-col gap-6">
          <TunnelPanel isServiceRunning={running} />
          <AddressForm phones={phones} />
        </div>
      </Disclosure>
      <Disclosure title="无法扫码，或提示端口被占用" isSearched isOpenAtFirst={isFault}>
        <div className="flex flex-col gap-6">
          <ManualConnection service={service} />
          <PortForm phones={phones} />
        </div>
      </Disclosure>
    </div>
  );
}

/**
 * Each address gets the same port: with a and b on port 8080 the text ends in "a:8080、b:8080". An
 * empty list is told as having no network.
 */
const reachText = (addresses: readonly string[], port: number) =>
  addresses.length > 0
    ? `手机和电脑连接同一个 Wi-Fi 即可，请只在信任的网络里开启。本机地址：${addresses.map((address) => `${address}:${port}`).join("、")}`
    : "这台电脑现在没有连接网络，手机还找不到它。";

/** Where the phone gets its program, for those makers who offer one. */
function PackageCode() {
  const { value } = useHostData("手机程序", desktopAPI.getRiziroApkQr);
  if (!value?.dataUrl) return null;
  return (
    <SettingGroup>
      <SettingRow label="手机上还没有 Kelvo？" description="用安卓手机的相机扫右边的码，下载并安装">
        <img src={value.dataUrl} alt="Kelvo 下载二维码" className="size-28 rounded-md" />
      </SettingRow>
    </SettingGroup>
  );
}
