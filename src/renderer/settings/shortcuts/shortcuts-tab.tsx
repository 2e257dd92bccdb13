/*
 * Lists the shortcuts by category and lets the user record, disable or restore the keys of those
 * that are not read-only. Only deviations from the usual keys are stored, in
 * `shortcutAccelerators`, and each row works out its keys from both. Recorded, disabled and
 * restored keys all go through `save`, which for a global shortcut also registers the keys anew
 * and takes the change back if they are refused. `activeId` lets one row at a time record or save.
 */
import { globalShortcutKeys, isGlobalShortcutWanted, type GlobalShortcutId } from "@riziro/shared/global-shortcuts";
import { useAtomValue, useSetAtom } from "jotai";
import { RotateCcw } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { categoryNames, shortcuts, shortcutWith, usualKeysOf, type Shortcut, type ShortcutId } from "../../state/keys";
import { appSettingsAtom, updateAppSettingsAtom } from "../../state/settings/app-settings";
import { IconButton } from "../../ui/icon-button";
import { keyText } from "../../lib/key-text";
import { KeyHint } from "../../ui/key-hint";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { GlobalShortcutSwitch, isSwitched } from "./global-shortcut-switch";
import { KeyRecorder } from "./key-recorder";
import { SendKeySetting } from "./send-key-setting";
import { useWhyNoSystemKeys } from "./use-why-no-system-keys";

/** Shortcuts that do something on this system. */
const listed = (Object.entries(shortcuts) as [ShortcutId, Shortcut][]).filter(
  ([id, shortcut]) => !shortcut.readonly || usualKeysOf(id),
);
/**
 * Built once when the module loads, in the order of `categoryNames`. A category without listed
 * shortcuts gets no group.
 */
const categories = Object.entries(categoryNames).flatMap(([category, title]) => {
  const rows = listed.filter(([, shortcut]) => shortcut.category === category);
  return rows.length > 0 ? [{ title, rows }] : [];
});

/**
 * Only these ids need to be registered outside the app's own windows after a change.
 */
const isOfSystem = (id: string): id is GlobalShortcutId => Object.hasOwn(globalShortcutKeys, id);

export function ShortcutsTab() {
  const settings = useAtomValue(appSettingsAtom);
  const own = settings.shortcutAccelerators ?? {};
  const update = useSetAtom(updateAppSettingsAtom);
  const whyNot = useWhyNoSystemKeys();
  /** While one row records or saves, the others wait. */
  const [activeId, setActiveId] = useState<ShortcutId | null>(null);

  /** `keys` is null for a shortcut without keys, and undefined for the usual ones. */
  async function save(id: ShortcutId, keys: string | null | undefined): Promise<boolean> {
    // Leaving the id out of the stored record brings back the usual keys, while a stored null
    // means no keys at all. That is why undefined and null are told apart here.
    const { [id]: before, ...others } = own;
    const next = keys === undefined ? others : { ...others, [id]: keys };
    if (!(await update({ shortcutAccelerators: next }, "快捷键保存失败，原设置已保留"))) return false;
    if (!isOfSystem(id)) return true;
    // Runs after the update because the call passes no keys itself. If it fails, the outcome is
    // unknown and the saved keys stay.
    const registered = await desktopAPI.reregisterGlobalShortcuts().catch(() => undefined);
    // Only an explicit false counts as refused. Keys that were taken away, or a global shortcut
    // the user has switched off, are not expected to be registered.
    if (keys === null || registered?.[id] !== false || !isGlobalShortcutWanted(id, settings)) return true;
    // Where no program can have them, they still work in Riziro.
    if (await desktopAPI.whyNoGlobalShortcuts()) return true;
    toast.error(`系统没有接受${shortcuts[id].name}的快捷键`, {
      description: "它可能已被系统或其他程序占用，请换一个组合键。原来的快捷键已恢复。",
    });
    // Puts back just this entry: with no earlier entry the id is left out again, otherwise its old
    // value returns, null included. The second registration then follows the restored settings,
    // and the false makes the recorder keep the keys for another try.
    await update({ shortcutAccelerators: before === undefined ? others : { ...others, [id]: before } });
    await desktopAPI.reregisterGlobalShortcuts().catch(() => undefined);
    return false;
  }

  // Another shortcut may have been given these usual keys in the meantime. Then nothing is saved,
  // so that two shortcuts do not share one combination.
  function restore(id: ShortcutId): void {
    const rival = shortcutWith(usualKeysOf(id), id);
    if (rival) toast.error(`默认快捷键已用于「${shortcuts[rival].name}」`, { description: "请先更改那一个。" });
    else void save(id, undefined);
  }

  return (
    <div className="flex flex-col gap-6">
      <SendKeySetting />
      {categories.map(({ title, rows }) => (
        <SettingGroup
          key={title}
          title={title}
          description={whyNot && rows.some(([id]) => isOfSystem(id)) && `${whyNot}这些组合键在其他程序里没有作用。`}
        >
          {rows.map(([id, shortcut]) => {
            const usual = usualKeysOf(id);
            // Compared with undefined instead of using `??`, which would turn a stored null, a
            // disabled shortcut, back into the usual keys.
            const keys = own[id] === undefined ? usual : own[id];
            // The active row itself does not wait, otherwise its recorder would be disabled by its
            // own activity.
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
                        onClick={() => restore(id)}
                      />
                    )}
                    <KeyRecorder
                      id={id}
                      keys={keys || null}
                      isDisabled={isWaiting}
                      save={save}
                      onActivity={(isActive) => setActiveId(isActive ? id : null)}
                    />
                    {isSwitched(id) && !whyNot && (
                      <GlobalShortcutSwitch id={id} aria-label={`在所有程序里使用${shortcut.name}的快捷键`} />
                    )}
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
