/*
 * Draws one number row for each height of the compact input box. The rows come back as a bare
 * list, so the caller places them in a group of its own.
 */
import { useSetAtom } from "jotai";
import { compactHeightLimits, useCompactHeights } from "../../state/settings/compact-heights";
import { updateAppSettingsAtom } from "../../state/settings/app-settings";
import { SettingRow } from "../../ui/setting-row";
import { NumberField } from "../../ui/number-field";

/**
 * One key serves to read the height, to find its limits and to save it. The constant assertion
 * keeps the keys literal, which lets them index both objects.
 */
const fields = [
  {
    key: "inputCompactViewportHeight",
    label: "紧凑输入框",
    description: "窗口不高于这个值时，输入框收紧，把空间让给消息",
  },
  { key: "inputCompactMinHeight", label: "紧凑时的最小高度", description: "没有文字时的高度" },
  { key: "inputCompactMaxHeight", label: "紧凑时的最大高度", description: "文字更多时在框内滚动" },
] as const;

export function CompactHeights() {
  const heights = useCompactHeights();
  const update = useSetAtom(updateAppSettingsAtom);
  return fields.map(({ key, label, description }) => (
    <SettingRow key={key} label={label} description={description}>
      <NumberField
        value={heights[key]}
        {...compactHeightLimits[key]}
        unit="px"
        onChange={(height) => void update({ [key]: height }, "输入框高度保存失败，请重试")}
      />
    </SettingRow>
  ));
}
