/*
 * Offers the tutorial, the interface tour and the welcome page again, and a link to the website.
 * The first three appear in the main window, so they close the settings on the way, while the
 * website opens outside and leaves them as they are.
 */
import { useSetAtom, useStore } from "jotai";
import { ExternalLink } from "lucide-react";
import { desktopAPI } from "../../lib/desktop-api";
import { notePlace } from "../../lib/hands";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { activeMainViewAtom, leaveEditsAtom, openHere } from "../../state";
import { coachTourOpenAtom, onboardingReplayAtom } from "../../state/guide";
import { settingsOpenAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";

/** What a newcomer was shown can be seen again. */
export function HelpSettings() {
  const store = useStore();
  const close = useSetAtom(settingsOpenAtom);
  // Makes a click handler out of an action. The settings are closed first, then the action is
  // handed to leaveEditsAtom instead of being called directly, so that edits in progress are dealt
  // with there.
  const leaveFor = (show: () => void) => () => {
    close(false);
    store.set(leaveEditsAtom, show);
  };
  /** The tour leads through the parts that stand around a conversation. */
  function startTour(): void {
    // The view is switched before the tour opens, so that the parts it points at belong to the
    // view on show.
    store.set(activeMainViewAtom, "conversations");
    store.set(coachTourOpenAtom, true);
  }
  // Without an address from the desktop the row for the website is left out.
  const website = useHostData("网站", desktopAPI.getMakersPages).value?.website;
  const openWebsite = useAction("没能打开网站", desktopAPI.openExternal);
  return (
    <SettingGroup title="帮助">
      <SettingRow label="Riziro 教程" description="从 Chat 到 Agent，随时可以再读">
        <Button onClick={leaveFor(() => openHere(store, { type: "tutorial" }, notePlace()))}>打开</Button>
      </SettingRow>
      <SettingRow label="重新播放界面引导" description="高亮每一个入口，跟着点一遍">
        <Button onClick={leaveFor(startTour)}>播放</Button>
      </SettingRow>
      <SettingRow label="重看欢迎页" description="再看一遍 Riziro 能做什么">
        <Button onClick={leaveFor(() => store.set(onboardingReplayAtom, true))}>播放</Button>
      </SettingRow>
      {website && (
        <SettingRow label="了解更多" description="在系统浏览器中打开 Riziro 的网站">
          <Button icon={<ExternalLink />} isBusy={openWebsite.isBusy} onClick={() => openWebsite.run(website)}>
            打开网站
          </Button>
        </SettingRow>
      )}
    </SettingGroup>
  );
}
