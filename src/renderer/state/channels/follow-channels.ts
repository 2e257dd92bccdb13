import type { Channel } from "@riziro/shared/messages";
import type { createStore } from "jotai";
import { onCatalogChanged } from "../catalog-changes";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { followHost } from "../../lib/follow-host";
import { channelRefreshTriggerAtom, channelsAtom, channelsFailureAtom } from "./channel-list";

/** Keeps the page's list of channels at what the host has; every window hears when another one changed it. */
export function followChannels(store: ReturnType<typeof createStore>): () => void {
  return followHost<readonly Channel[]>({
    name: "渠道目录",
    load: () => desktopAPI.listChannels({ localOnly: true }),
    subscribe(_, reload) {
      const releases = [onCatalogChanged("channels", reload), store.sub(channelRefreshTriggerAtom, reload)];
      return () => releases.forEach((release) => release());
    },
    take(channels) {
      store.set(channelsAtom, channels);
      store.set(channelsFailureAtom, null);
    },
    failed(error) {
      console.error("[渠道目录] 本地目录刷新失败，保留当前列表:", error);
      store.set(channelsFailureAtom, failureText(error));
    },
  });
}
