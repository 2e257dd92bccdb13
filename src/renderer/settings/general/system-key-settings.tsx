/*
 * Offers switches for the two shortcuts that work outside the app, or explains why they cannot be
 * had here.
 */
import { Notice } from "../../ui/notice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { GlobalShortcutSwitch } from "../shortcuts/global-shortcut-switch";
import { useWhyNoSystemKeys } from "../shortcuts/use-why-no-system-keys";

/** Keys that work in every program, and so are taken from all others. */
export function SystemKeySettings() {
  const whyNot = useWhyNoSystemKeys();
  // The reason doubles as the condition: any text replaces the switches with a notice that begins
  // with it. The hook has to run before this early return, as React needs the same hooks on each
  // render.
  if (whyNot) {
    return (
      <SettingGroup title="在其他程序里">
        <Notice>{whyNot}快速任务和唤回主窗口的快捷键在这里用不了。</Notice>
      </SettingGroup>
    );
  }
  return (
    <SettingGroup title="在其他程序里" description="打开后，这些组合键在所有程序里都归 Riziro 使用">
      <SettingRow label="快速任务窗口" description="在任何程序里按下快捷键，写一句话就开始一个任务">
        <GlobalShortcutSwitch id="quick-task" />
      </SettingRow>
      <SettingRow label="唤回主窗口" description="在任何程序里按下快捷键，回到 Riziro">
        <GlobalShortcutSwitch id="show-main-window" />
      </SettingRow>
    </SettingGroup>
  );
}
