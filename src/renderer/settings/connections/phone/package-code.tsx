/*
 * Shows a QR code that leads to the phone program's download. It renders nothing until the host
 * returns a value with a dataUrl, so neither waiting nor the lack of a code leaves an empty row.
 */
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";

/** Where the phone gets its program, for those makers who offer one. */
export function PackageCode() {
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
