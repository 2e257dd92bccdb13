/*
 * Groups the choices for the look of the interface: its style, the side on which the person's
 * messages stand and, except on a Mac, the app icon. The first two are saved by different routes:
 * the style belongs to the theme and goes through chooseTheme, the side is a plain app setting.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { isMac } from "../../lib/platform";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { chooseTheme } from "../../state/theme/theme-settings";
import { interfaceVariantAtom } from "../../state/theme/theme-state";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { IconChoice } from "./icon-choice";

/**
 * The values are saved as they stand here, and `as const` keeps them as literal types, so a
 * mistyped one fails to compile.
 */
const variants = [
  { value: "classic", label: "经典" },
  { value: "modern", label: "现代" },
] as const;
const positions = [
  { value: "left", label: "靠左" },
  { value: "right", label: "靠右" },
] as const;

export function InterfaceSettings() {
  // chooseTheme is a plain function and not a hook, so it has to be given the store.
  const store = useStore();
  const variant = useAtomValue(interfaceVariantAtom);
  const position = useAppSetting("userMessagePosition");
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="界面">
      <SettingRow label="界面风格" description="经典：各区域相接，用细线分开；现代：内容区是浮在窗口上的圆角面板">
        <SegmentedChoice
          options={variants}
          value={variant}
          onChange={(interfaceVariant) => void chooseTheme(store, { interfaceVariant }, "界面风格没能保存")}
        />
      </SettingRow>
      <SettingRow label="我的消息" description="你发送的消息显示在对话的哪一侧">
        <SegmentedChoice
          options={positions}
          value={position}
          onChange={(userMessagePosition) => void update({ userMessagePosition })}
        />
      </SettingRow>
      {/* A Mac takes the icon in its dock from the program, not from a window. */}
      {!isMac() && <IconChoice />}
    </SettingGroup>
  );
}
