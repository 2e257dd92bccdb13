/*
 * Turns the quick task window on or off and says whether its key will work. The setting is saved
 * first; only after turning it on is the key looked at, as the window can be enabled while its
 * shortcut is not.
 */
import { useSetAtom } from "jotai";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { shortcutOf } from "../../state/keys";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";

export function QuickTaskSetting() {
  const isOn = useAppSetting("quickTaskEnabled") === true;
  const update = useSetAtom(updateAppSettingsAtom);
  const change = useAction("快速任务设置保存失败，请重试", async (quickTaskEnabled: boolean) => {
    // A falsy answer means that nothing was saved, so no message of success may follow.
    if (!(await update({ quickTaskEnabled }, "快速任务设置保存失败，请重试"))) return;
    if (quickTaskEnabled) await tellKey();
    else toast.success("快速任务已关闭");
  });
  return (
    <SettingGroup title="快速任务">
      <SettingRow label="快速任务窗口" description="在任何程序里按下快捷键，写一句话就开始一个任务">
        <Switch checked={isOn} isBusy={change.isBusy} onChange={change.run} />
      </SettingRow>
    </SettingGroup>
  );
}

/** Another program may have the key already, and nobody would know why nothing happens. */
async function tellKey(): Promise<void> {
  const { text } = shortcutOf("quick-task");
  // Without a key there is nothing to register, so the desktop is not asked.
  if (!text) {
    toast.info("快速任务已开启，但快捷键已禁用，请在快捷键管理中设置");
    return;
  }
  try {
    // Registers the global shortcuts anew and reads the result for this one. If the call itself
    // fails, the setting stays on and only the key's state is unknown.
    const { "quick-task": isRegistered } = await desktopAPI.reregisterGlobalShortcuts();
    if (isRegistered) toast.success(`快速任务已开启，按 ${text} 唤起`);
    else toast.warning("快速任务已开启，但快捷键注册失败，请在快捷键管理中更换组合键");
  } catch (error) {
    console.error("[通用设置] 检查快速任务快捷键注册失败:", error);
    toast.warning("快速任务已开启，但无法确认快捷键状态，请在快捷键管理中检查");
  }
}
