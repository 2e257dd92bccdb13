import { useAtomValue, useStore } from "jotai";
import { useEffect, useEffectEvent, useState } from "react";
import { channelsAtom } from "../../state/channels/channel-list";
import { settingsOpenAtom } from "../../state/settings/settings-dialog";
import { conversationsAtom, useCreateSession, useOpenSession } from "../../state";
import { NothingOpen } from "./nothing-open";

/** A window without an active tab. Whoever has a channel is led to a place to write: the last conversation, or a new one. */
export function WelcomeView() {
  const store = useStore();
  const hasChannel = Boolean(useAtomValue(channelsAtom)?.length);
  const areSettingsOpen = useAtomValue(settingsOpenAtom);
  const openSession = useOpenSession({ routing: "skip-other" });
  const { createChat } = useCreateSession();
  const [hasTried, setHasTried] = useState(false);
  const isLeading = hasChannel && !areSettingsOpen && !hasTried;

  const lead = useEffectEvent(async (isWanted: () => boolean) => {
    const last = store.get(conversationsAtom).find(({ archived }) => !archived);
    const isShownElsewhere = last && (await openSession("chat", last.id, last.title)) === "other";
    if ((!last || isShownElsewhere) && isWanted()) await createChat();
  });

  useEffect(() => {
    if (!isLeading) return;
    let isWanted = true;
    void lead(() => isWanted).then(() => setHasTried(true));
    return () => void (isWanted = false);
  }, [isLeading]);

  return isLeading ? null : <NothingOpen />;
}
