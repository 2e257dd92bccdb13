/*
 * Groups desktop notifications, their sounds and the manual confirmation of read sessions. The
 * notification switch leads: without it the sound switch and the rows for single sounds are
 * disabled. The confirmation does not depend on either.
 */
import { useSetAtom } from "jotai";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";
import { SoundRows } from "./sounds/sound-rows";

export function NoticeSettings() {
  const isEnabled = useAppSetting("notificationsEnabled");
  // A missing value counts as on. While notifications are off the switch shows off as well, but
  // the stored choice is untouched and shows again once they return.
  const hasSound = useAppSetting("notificationSoundEnabled") !== false;
  const isManual = useAppSetting("manualReadConfirmEnabled");
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="提醒">
      <SettingRow
        label="通知"
        description="窗口不在前台时，Agent 结束或等你处理、Todo 和日程到点、自动任务有消息，都会发出桌面通知"
      >
        <Switch checked={isEnabled} onChange={(next) => void update({ notificationsEnabled: next })} />
      </SettingRow>
      <SettingRow label="提示音" description="Agent 完成任务或等你处理、Todo 和日程到点时响一声">
        <Switch
          checked={isEnabled && hasSound}
          disabled={!isEnabled}
          onChange={(next) => void update({ notificationSoundEnabled: next })}
        />
      </SettingRow>
      <SoundRows isDisabled={!isEnabled || !hasSound} />
      <SettingRow label="手动确认已读" description="结束的会话一直显示为未读，直到你选择“确认已读”">
        <Switch checked={isManual} onChange={(next) => void update({ manualReadConfirmEnabled: next })} />
      </SettingRow>
    </SettingGroup>
  );
}
