/*
 * Loads a platform's bots once through `useHostData` and then replaces them with each pushed
 * change for that platform.
 */
import { messagingPlatforms, type MessagingPlatform } from "@riziro/shared/bots";
import { useCallback, useEffect } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";

/** A platform's bots as they are now, whoever changes them. */
export function usePlatformBots(platform: MessagingPlatform) {
  // Memoised so that the loader keeps its identity between renders and changes only with the
  // platform.
  const load = useCallback(() => desktopAPI.listBots(platform), [platform]);
  const data = useHostData(`${messagingPlatforms[platform]} Bot`, load);
  const { show } = data;
  useEffect(
    () => desktopAPI.onBotsChanged((changed, now) => void (changed === platform && show(now))),
    [platform, show],
  );
  return data;
}
