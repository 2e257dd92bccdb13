/*
 * Switches the display of the question that a long reply belongs to, and saves it as an app
 * setting.
 */
import { useSetAtom } from "jotai";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";

export function StickyQuestionSetting() {
  // On unless false is stored, so someone who never touched the switch sees it on.
  const isEnabled = useAppSetting("stickyUserMessageEnabled") !== false;
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="阅读">
      <SettingRow label="置顶当前提问" description="阅读较长的回复时，在顶部显示它所回答的那条消息，点击即可回到那里">
        <Switch checked={isEnabled} onChange={(next) => void update({ stickyUserMessageEnabled: next })} />
      </SettingRow>
    </SettingGroup>
  );
}
