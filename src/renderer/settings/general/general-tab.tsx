/*
 * Puts the groups of the general settings one below the other. Only the start setting is handled
 * here; the other groups bring their own state.
 */
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";
import { BrowserSettings } from "./browser-settings";
import { HelpSettings } from "./help-settings";
import { SystemKeySettings } from "./system-key-settings";
import { VoiceDictationCard } from "./voice-dictation-card";

export function GeneralTab() {
  return (
    <div className="flex flex-col gap-6">
      <StartSettings />
      <SystemKeySettings />
      <VoiceDictationCard />
      <BrowserSettings />
      <HelpSettings />
    </div>
  );
}

function StartSettings() {
  // The value is null until the desktop has answered. The switch is then off and disabled, so that
  // nobody changes a state that is not known yet.
  const { value, show } = useHostData("开机自启动", desktopAPI.getAutoLaunch);
  const change = useAction("开机自启动没能更改", async (isOn: boolean) => {
    await desktopAPI.setAutoLaunch(isOn);
    // Shown only after the change went through; if it fails, the switch keeps its old position.
    show(isOn);
  });
  return (
    <SettingGroup title="启动">
      <SettingRow label="开机自启动" description="登录这台电脑后自动启动 Riziro">
        <Switch checked={value ?? false} disabled={value === null} isBusy={change.isBusy} onChange={change.run} />
      </SettingRow>
    </SettingGroup>
  );
}
