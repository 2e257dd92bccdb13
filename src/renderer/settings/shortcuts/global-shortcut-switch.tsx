import { isGlobalShortcutWanted, type GlobalShortcutId } from "@riziro/shared/global-shortcuts";
import { useAtomValue, useSetAtom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { shortcutOf } from "../../state/keys";
import { appSettingsAtom, updateAppSettingsAtom } from "../../state/settings/app-settings";
import { Switch } from "../../ui/switch";

const features = {
  "quick-task": { name: "快速任务", setting: "quickTaskEnabled" },
  "show-main-window": { name: "主窗口快捷键", setting: "showMainWindowKeyEnabled" },
} as const satisfies Partial<Record<GlobalShortcutId, object>>;

/** Shortcuts that are only keys. Dictation is set up with its service, and has its key then. */
export type SwitchedShortcut = keyof typeof features;
export const isSwitched = (id: string): id is SwitchedShortcut => Object.hasOwn(features, id);

/** Says yes or no to keys that work in every program. */
export function GlobalShortcutSwitch({ id, ...props }: { id: SwitchedShortcut; "aria-label"?: string }) {
  const { name, setting } = features[id];
  const isOn = isGlobalShortcutWanted(id, useAtomValue(appSettingsAtom));
  const update = useSetAtom(updateAppSettingsAtom);
  const failure = `${name}设置保存失败，请重试`;
  const change = useAction(failure, async (isWanted: boolean) => {
    if (!(await update({ [setting]: isWanted }, failure))) return;
    if (isWanted) await tellKey(id, name);
    else toast.success(`${name}已关闭`);
  });
  return <Switch {...props} checked={isOn} isBusy={change.isBusy} onChange={change.run} />;
}

/**
 * Another program may have the key already, and nobody would know why nothing happens. `worksHere`: in our own windows it
 * does all the same.
 */
export async function tellKey(id: GlobalShortcutId, name: string, worksHere = false): Promise<void> {
  const { text } = shortcutOf(id);
  if (!text) {
    toast.info(`${name}已开启，但快捷键已禁用，请在快捷键管理中设置`);
    return;
  }
  try {
    const { [id]: isRegistered } = await desktopAPI.reregisterGlobalShortcuts();
    const whyNot = isRegistered ? null : await desktopAPI.whyNoGlobalShortcuts();
    const description = whyNot ?? undefined;
    if (isRegistered) toast.success(`${name}已开启，按 ${text} 唤起`);
    else if (worksHere) toast.success(`${name}已开启，在 Riziro 里按 ${text} 唤起`, { description });
    else if (whyNot) toast.info(`${name}已开启，但在其他程序里不能用快捷键唤起`, { description });
    else toast.warning(`${name}已开启，但快捷键注册失败，请在快捷键管理中更换组合键`);
  } catch (error) {
    console.error(`[通用设置] 检查${name}快捷键注册失败:`, error);
    toast.warning(`${name}已开启，但无法确认快捷键状态，请在快捷键管理中检查`);
  }
}
