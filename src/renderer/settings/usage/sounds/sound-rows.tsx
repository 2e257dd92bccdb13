/*
 * Gives each notification event a row with a trial button and a menu of sounds. The menu joins the
 * built-in sounds, the user's own and silence, and a choice is saved and played at once. The menus
 * also lead to adding and deleting: a new sound is chosen for the event whose menu opened the
 * dialog, while a deletion takes the sound from the list that all rows share.
 */
import type { NotificationSoundEvent } from "@riziro/shared/settings";
import { useSetAtom } from "jotai";
import { ChevronsUpDown, Play, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { builtInSounds, DEFAULT_NOTIFICATION_SOUNDS, playSound } from "../../../state/notices/sounds";
import { updateAppSettingsAtom, useAppSetting } from "../../../state/settings/app-settings";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuChoice, MenuDivider, MenuItem, SubMenu } from "../../../ui/menu";
import { SettingRow } from "../../../ui/setting-row";
import { AddSoundDialog } from "./add-sound-dialog";

/**
 * The event names are also the keys of the saved choices and of the defaults.
 */
const events: readonly { event: NotificationSoundEvent; label: string }[] = [
  { event: "taskComplete", label: "完成任务" },
  { event: "permissionRequest", label: "等你批准或回答" },
  { event: "exitPlanMode", label: "计划写好" },
  { event: "planningReminder", label: "Todo 和日程提醒" },
];

/** Which sound each event has. */
export function SoundRows({ isDisabled }: { isDisabled: boolean }) {
  const chosen = useAppSetting("notificationSounds") ?? {};
  const custom = useAppSetting("customNotificationSounds") ?? [];
  const update = useSetAtom(updateAppSettingsAtom);
  // Tells both whether the dialog is open and for which event; null means closed. The handler for
  // an added sound relies on it being set.
  const [addingFor, setAddingFor] = useState<NotificationSoundEvent | null>(null);
  // Only the sound is removed, not the choices that name it. A row that still names it falls back
  // to its default once the list no longer has it.
  const remove = useAction("音效没能删除", async (id: string) => {
    await desktopAPI.removeCustomNotificationSound(id);
  });
  const ownSounds = custom.map(({ id, label }) => ({ value: id, label }));
  // Silence is an option with a value of its own, so it can be told from an event for which
  // nothing was chosen.
  const options = [...builtInSounds, ...ownSounds, { value: "none", label: "无" }];
  // The choices are saved as one object, so those of the other events are copied along; sending
  // the changed one alone would leave them out.
  const choose = (event: NotificationSoundEvent, sound: string) =>
    update({ notificationSounds: { ...chosen, [event]: sound } }, "提示音保存失败，请重试");

  return (
    <>
      {events.map(({ event, label }) => {
        // A stored choice counts only while it is among the options. If "taskComplete" names a
        // sound that was deleted, the search finds nothing and the default for that event is shown
        // and played; "none" is found, and so stays silent.
        const sound = options.find(({ value }) => value === chosen[event])?.value ?? DEFAULT_NOTIFICATION_SOUNDS[event];
        return (
          <SettingRow key={event} label={<span className="pl-4">{label}</span>}>
            <IconButton
              label={`试听${label}`}
              tooltip="试听"
              icon={<Play />}
              disabled={isDisabled || sound === "none"}
              onClick={() => playSound(sound, custom)}
            />
            <Menu
              align="end"
              trigger={
                <Button aria-label={`${label}的提示音`} icon={<ChevronsUpDown />} disabled={isDisabled}>
                  <span className="inline-block min-w-9 text-left">
                    {options.find(({ value }) => value === sound)?.label}
                  </span>
                </Button>
              }
            >
              <MenuChoice
                value={sound}
                options={options}
                onChange={(next) => {
                  // The trial does not wait for the save, so the sound is heard even when saving
                  // fails.
                  void choose(event, next);
                  playSound(next, custom);
                }}
              />
              <MenuDivider />
              <MenuItem icon={<Plus />} onSelect={() => setAddingFor(event)}>
                添加音效
              </MenuItem>
              {custom.length > 0 && (
                <SubMenu label="删除音效" icon={<Trash2 />}>
                  {custom.map(({ id, label: name }) => (
                    <MenuItem key={id} tone="danger" onSelect={() => remove.run(id)}>
                      {name}
                    </MenuItem>
                  ))}
                </SubMenu>
              )}
            </Menu>
          </SettingRow>
        );
      })}
      <AddSoundDialog
        isOpen={addingFor !== null}
        onClose={() => setAddingFor(null)}
        onAdded={({ id }) => void choose(addingFor!, id)}
      />
    </>
  );
}
