/*
 * Offers the app icons as a row of buttons and sets the chosen one through desktopAPI. useChoice
 * supplies a choice that isn't stored yet, and that takes precedence over the stored setting, so
 * the mark moves at once.
 */
import { APP_ICONS, appIconOf } from "@riziro/shared/settings";
import { desktopAPI } from "../../lib/desktop-api";
import { useChoice } from "../../lib/use-choice";
import { addressOfIcon } from "../../state/app-icon";
import { useAppSetting } from "../../state/settings/app-settings";
import { moveFocus } from "../../ui/move-focus";
import { SettingRow } from "../../ui/setting-row";
import { Tooltip } from "../../ui/tooltip";

export function IconChoice() {
  const { choose, unsaved } = useChoice("应用图标没能更换", async (id: string) => {
    // A false answer is turned into an error, because the call itself succeeds even when the icon
    // was not set.
    if (!(await desktopAPI.setAppIcon(id))) throw new Error("没有这个图标");
  });
  const stored = useAppSetting("appIconVariant");
  // Compared by identity with the entries of APP_ICONS, so it must be one of those objects. Only
  // the chosen button has tabIndex 0; the others are reached through moveFocus.
  const chosen = appIconOf(unsaved ?? stored);
  return (
    <SettingRow label="应用图标" description="显示在任务栏和窗口切换器里">
      <div role="toolbar" aria-label="应用图标" onKeyDown={moveFocus} className="flex gap-1.5">
        {APP_ICONS.map((icon) => (
          <Tooltip key={icon.id} text={icon.label}>
            <button
              type="button"
              aria-label={icon.label}
              aria-pressed={icon === chosen}
              tabIndex={icon === chosen ? 0 : -1}
              onClick={() => choose(icon.id)}
              className="size-9 rounded-md p-0.5 ring-line transition-shadow hover:ring-1 aria-pressed:ring-2 aria-pressed:ring-primary"
            >
              <img src={addressOfIcon(icon)} alt="" draggable={false} />
            </button>
          </Tooltip>
        ))}
      </div>
    </SettingRow>
  );
}
