/*
 * Collects the settings for reading replies, files, thinking and terminal output. Three of the
 * four controls save through the shared settings atom, while the expansion of thinking has an atom
 * of its own.
 */
import { useAtom, useSetAtom } from "jotai";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { expandThinkingByDefaultAtom } from "../../state/settings/expand-thinking";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";

/**
 * The literal values pass from the choice straight into the saved setting, with no conversion
 * between them.
 */
const previewPlaces = [
  { value: "tab", label: "侧边标签" },
  { value: "split", label: "左右并排" },
] as const;

export function ReadingSettings() {
  const previewPlace = useAppSetting("previewModePreference") ?? "tab";
  // A missing value counts as on; only a stored false hides the question at the top.
  const isEnabled = useAppSetting("stickyUserMessageEnabled") !== false;
  // The other way round: only a stored true switches it on, so a missing value leaves the terminal
  // without the extra work.
  const isTerminalRead = useAppSetting("terminalScreenReaderEnabled") === true;
  const update = useSetAtom(updateAppSettingsAtom);
  // This setter goes to the switch directly and bypasses the update atom used by the other rows.
  const [expandsThinking, setExpandsThinking] = useAtom(expandThinkingByDefaultAtom);
  return (
    <SettingGroup title="阅读">
      <SettingRow label="置顶当前提问" description="阅读较长的回复时，在顶部显示它所回答的那条消息，点击即可回到那里">
        <Switch checked={isEnabled} onChange={(next) => void update({ stickyUserMessageEnabled: next })} />
      </SettingRow>
      <SettingRow label="文件预览" description="点开文件时，在对话右侧的标签里显示，或让它与对话各占一半窗口">
        <SegmentedChoice
          options={previewPlaces}
          value={previewPlace}
          onChange={(previewModePreference) => void update({ previewModePreference })}
        />
      </SettingRow>
      <SettingRow label="默认展开思考" description="Agent 的思考内容直接显示，不必逐段点开">
        <Switch checked={expandsThinking} onChange={setExpandsThinking} />
      </SettingRow>
      <SettingRow label="朗读终端" description="让屏幕阅读器读出终端里的文字。输出很多时，终端会慢一些">
        <Switch checked={isTerminalRead} onChange={(next) => void update({ terminalScreenReaderEnabled: next })} />
      </SettingRow>
    </SettingGroup>
  );
}
