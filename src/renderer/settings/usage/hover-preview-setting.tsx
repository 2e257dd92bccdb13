/*
 * Offers one switch for showing recent messages when the pointer rests on a conversation.
 */
import { useSetAtom } from "jotai";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";

export function HoverPreviewSetting() {
  // Only a stored false switches it off, so a setting that was never touched counts as on.
  const isEnabled = useAppSetting("sessionHoverPreviewEnabled") !== false;
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="对话列表">
      <SettingRow label="悬停预览" description="指针停在侧边栏、标签页或搜索结果里的对话上时，显示它最近的消息">
        <Switch checked={isEnabled} onChange={(next) => void update({ sessionHoverPreviewEnabled: next })} />
      </SettingRow>
    </SettingGroup>
  );
}
