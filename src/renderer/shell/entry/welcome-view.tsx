/*
 * Leads into a session or shows NothingOpen. Leading needs a channel, closed settings and no
 * finished attempt so far; a spinner stands there meanwhile. A switchToMode that completes sets
 * hasTried, so if it opened no tab, NothingOpen follows instead of a lasting spinner.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect, useState } from "react";
import { notePlace } from "../../lib/hands";
import { channelsAtom } from "../../state/channels/channel-list";
import { settingsOpenAtom } from "../../state/settings/settings-dialog";
import { appModeAtom, switchToMode } from "../../state";
import { agentListStatusAtom } from "../../state/agents";
import { Spinner } from "../../ui/spinner";
import { NothingOpen } from "./nothing-open";

/** A window without an active tab. Whoever has a channel is led to a place to write: the last session, or a new one. */
export function WelcomeView() {
  const store = useStore();
  const hasChannel = Boolean(useAtomValue(channelsAtom)?.length);
  const areSettingsOpen = useAtomValue(settingsOpenAtom);
  const mode = useAtomValue(appModeAtom);
  // Only agent mode waits for the agent list. The spinner already shows during the wait, since
  // isLeading does not depend on it.
  const isWaiting = useAtomValue(agentListStatusAtom) === "loading" && mode === "agent";
  const [hasTried, setHasTried] = useState(false);
  const isLeading = hasChannel && !areSettingsOpen && !hasTried;

  useEffect(() => {
    if (!isLeading || isWaiting) return;
    // Each run has its own flag. Opening the settings, changing the mode or unmounting clears it,
    // so an overtaken attempt does not count as tried.
    let isWanted = true;
    void switchToMode(store, mode, { place: notePlace(), isWanted: () => isWanted, staysInWorkspace: true }).then(
      () => isWanted && setHasTried(true),
    );
    return () => void (isWanted = false);
  }, [store, mode, isLeading, isWaiting]);

  if (!isLeading) return <NothingOpen />;
  return (
    <div className="grid h-full animate-appear-late place-items-center text-muted-foreground">
      <Spinner />
    </div>
  );
}
