import { useSetAtom } from "jotai";
import { RotateCcw } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { categoryNames, shortcuts, type Shortcut, type ShortcutId } from "../../state/keys";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { IconButton } from "../../ui/icon-button";
import { keyText } from "../../ui/key-text";
import { KeyHint } from "../../ui/key-hint";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { KeyRecorder } from "./key-recorder";
import { SendKeySetting } from "./send-key-setting";

const isMac = document.documentElement.dataset.platform === "darwin";
const usualKeysOf = (shortcut: Shortcut) => (isMac ? shortcut.mac : shortcut.other);

/** Those that do something on this system. */
const listed = (Object.entries(shortcuts) as [ShortcutId, Shortcut][]).filter(
  ([, shortcut]) => !shortcut.isComing && (!shortcut.readonly || usualKeysOf(shortcut)),
);
const categories = Object.entries(categoryNames).flatMap(([category, title]) => {
  const rows = listed.filter(([, shortcut]) => shortcut.category === category);
  return rows.length > 0 ? [{ title, rows }] : [];
});

export function ShortcutsTab() {
  const own = useAppSetting("shortcutAccelerators") ?? {};
  const update = useSetAtom(updateAppSettingsAtom);
  /** While one row records or saves, the others wait. */
  const [activeId, setActiveId] = useState<ShortcutId | null>(null);

  /** `keys` is null for a shortcut without keys, and undefined for the usual ones. */
  async function save(id: ShortcutId, keys: string | null | undefined): Promise<boolean> {
    const { [id]: before, ...others } = own;
    const next = keys === undefined ? others : { ...others, [id]: keys };
    if (!(await update({ shortcutAccelerators: next }, "快捷键保存失败，原设置已保留"))) return false;
    const { global: isGlobal, name } = shortcuts[id] as Shortcut;
    if (!isGlobal || keys === null) return true;
    const isTaken = await desktopAPI.reregisterGlobalShortcuts().then(
      (registered) => registered[id] === false,
      () => false,
    );
    if (!isTaken) return true;
    toast.error(`系统没有接受${name}的快捷键`, {
      description: "它可能已被系统或其他程序占用，请换一个组合键。原来的快捷键已恢复。",
    });
    await update({ shortcutAccelerators: before === undefined ? others : { ...others, [id]: before } });
    await desktopAPI.reregisterGlobalShortcuts().catch(() => {});
    return false;
  }

  return (
    <div className="flex flex-col gap-6">
      <SendKeySetting />
      {categories.map(({ title, rows }) => (
        <SettingGroup key={title} title={title}>
          {rows.map(([id, shortcut]) => {
            const usual = usualKeysOf(shortcut);
            const keys = own[id] === undefined ? usual : own[id];
            const isWaiting = activeId !== null && activeId !== id;
            return (
              <SettingRow key={id} label={shortcut.name} description={shortcut.description}>
                {shortcut.readonly ? (
                  <KeyHint keys={usual} />
                ) : (
                  <>
                    {activeId !== id && own[id] !== undefined && (
                      <IconButton
                        size="small"
                        label={`恢复${shortcut.name}的默认快捷键`}
                        tooltip={usual ? `恢复默认 ${keyText(usual)}` : "恢复默认"}
                        icon={<RotateCcw />}
                        disabled={isWaiting}
                        onClick={() => void save(id, undefined)}
                      />
                    )}
                    <KeyRecorder
                      id={id}
                      keys={keys || null}
                      isDisabled={isWaiting}
                      save={save}
                      onActivity={(isActive) => setActiveId(isActive ? id : null)}
                    />
                  </>
                )}
              </SettingRow>
            );
          })}
        </SettingGroup>
      ))}
    </div>
  );
}
