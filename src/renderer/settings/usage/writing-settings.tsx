/*
 * Offers the settings for the input box: switches drawn from a list, followed by the rows for its
 * compact heights. The settings are read once as a whole and looked up by key, which avoids
 * calling a hook inside the loop.
 */
import { useAtomValue, useSetAtom } from "jotai";
import { appSettingsAtom, updateAppSettingsAtom } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";
import { CompactHeights } from "./compact-heights";

/**
 * Each key names the setting that is read and the one that is saved. A missing value shows as off.
 */
const choices = [
  {
    key: "richTextRenderingEnabled",
    label: "富文本输入",
    description: "列表、代码块和加粗边写边显示，粘贴网页时保留格式；发给模型的仍是 Markdown",
  },
  {
    key: "longTextPasteAsAttachmentEnabled",
    label: "长文本粘贴为附件",
    description: "粘贴的内容很长时，不放进输入框，而是作为附件发送",
  },
] as const;

export function WritingSettings() {
  const settings = useAtomValue(appSettingsAtom);
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="输入框">
      {choices.map(({ key, label, description }) => (
        <SettingRow key={key} label={label} description={description}>
          <Switch checked={settings[key] ?? false} onChange={(isOn) => void update({ [key]: isOn })} />
        </SettingRow>
      ))}
      <CompactHeights />
    </SettingGroup>
  );
}
