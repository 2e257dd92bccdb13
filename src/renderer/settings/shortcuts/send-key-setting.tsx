/*
 * A switch that chooses whether Mod+Enter or Enter alone sends a message. It shows the stored app
 * setting and keeps no state of its own.
 */
import { useSetAtom } from "jotai";
import { toast } from "../../lib/toast";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { keyText } from "../../lib/key-text";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";

export function SendKeySetting() {
  // A setting that was never stored counts as off, so Enter sends.
  const isOn = useAppSetting("sendWithCmdEnter") ?? false;
  const update = useSetAtom(updateAppSettingsAtom);
  async function change(sendWithCmdEnter: boolean) {
    // The update gets the failure text; only success is announced here.
    if (await update({ sendWithCmdEnter }, "发送快捷键保存失败，原设置已保留")) toast.success("发送快捷键已保存");
  }
  return (
    <SettingGroup title="发送消息">
      <SettingRow label={`按 ${keyText("Mod+Enter")} 发送`} description="开启后，Enter 另起一段；关闭时按 Enter 发送">
        <Switch checked={isOn} onChange={(isWanted) => void change(isWanted)} />
      </SettingRow>
    </SettingGroup>
  );
}
