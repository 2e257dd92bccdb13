/*
 * Shows the program's version and, while developer mode is off, counts clicks on it. Each click
 * goes through countClick into a tally kept between renders; once that says enough, the setting is
 * requested from the host. When the stored setting turns on, the button gives way to plain text
 * that can be selected.
 */
import { useRef } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { version } from "../../lib/version";
import { useAppSetting } from "../../state/settings/app-settings";
import { SettingRow } from "../../ui/setting-row";
import { countClick, type ClickCount } from "./developer-unlock";

const look = "rounded-xs font-mono text-control text-muted-foreground";

/** Whoever clicks the version again and again gets the settings for developers. */
export function VersionRow() {
  const isDeveloper = useAppSetting("developerModeEnabled");
  // Refs, because neither value is drawn, and a second click must see isAsking at once and not
  // only after a render.
  const clicks = useRef<ClickCount>(undefined);
  const isAsking = useRef(false);

  async function click() {
    if (isAsking.current) return;
    // This clock never runs backwards, so a changed system time cannot upset the count.
    clicks.current = countClick(clicks.current, performance.now());
    if (!clicks.current.isEnough) return;
    isAsking.current = true;
    try {
      const { developerModeEnabled } = await desktopAPI.updateSettings({ developerModeEnabled: true });
      // An answer without the setting turned on counts as a failure and takes the same path as a
      // rejected request.
      if (!developerModeEnabled) throw new Error("应用未确认启用开发者模式");
      toast.success("开发者模式已启用");
    } catch (error) {
      console.error("[开发者模式] 启用入口失败:", error);
      toast.error("开发者模式启用失败，请重试");
    } finally {
      isAsking.current = false;
    }
  }

  return (
    <SettingRow label="版本">
      {isDeveloper ? (
        <span className={`${look} select-text`}>{version}</span>
      ) : (
        <button type="button" aria-label={`Riziro 版本 ${version}`} className={look} onClick={() => void click()}>
          {version}
        </button>
      )}
    </SettingRow>
  );
}
