/*
 * Fills the two channel lists, the desktop's and that of the window's Core, each with a failure
 * atom of its own. Both go through `followHost`, which gets a way to load, a subscription that
 * asks for another load, and handlers for the result. The desktop's list is followed for as long
 * as the caller wants it, the Core's only while `coreNameAtom` has a name. `followChannels`
 * returns one function that ends both.
 */
import type { Channel } from "@riziro/shared/messages";
import { onCatalogChanged } from "../catalog-changes";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { followHost } from "../../lib/follow-host";
import { coreNameAtom, type Store } from "../core-target/core-target-atoms";
import { followOwner } from "../core-target/follow-owner";
import {
  channelRefreshTriggerAtom,
  channelsFailureAtom,
  coreChannelsAtom,
  coreChannelsFailureAtom,
  desktopChannelsAtom,
} from "./channel-list";

/** Keeps the page's lists of channels at what the host and the window's Core have. */
export function followChannels(store: Store): () => void {
  const releases = [followDesktopChannels(store), followCoreChannels(store)];
  return () => releases.forEach((release) => release());
}

/** Every window hears when another one changed it. */
function followDesktopChannels(store: Store): () => void {
  return followHost<readonly Channel[]>({
    name: "渠道目录",
    // `localOnly` keeps this list to the desktop's own channels; those of the Core come through
    // `listCoreChannels`.
    load: () => desktopAPI.listChannels({ localOnly: true }),
    subscribe(_, reload) {
      const releases = [onCatalogChanged("channels", reload), store.sub(channelRefreshTriggerAtom, reload)];
      return () => releases.forEach((release) => release());
    },
    take(channels) {
      store.set(desktopChannelsAtom, channels);
      // A good load clears the reason of an earlier failure, so `areChannelsUnreadableAtom` cannot
      // stay true.
      store.set(channelsFailureAtom, null);
    },
    failed(error) {
      console.error("[渠道目录] 本地目录刷新失败，保留当前列表:", error);
      // Only the reason is set. The list keeps its last value, or stays null if no load has
      // succeeded yet.
      store.set(channelsFailureAtom, failureText(error));
    },
  });
}

/** What is known of them stays while the Core is away: whoever writes on is not to wait for the list. */
const followCoreChannels = (store: Store): (() => void) =>
  followOwner(
    store,
    () =>
      store.get(coreNameAtom) !== undefined
        ? followHost<readonly Channel[]>({
            name: "Core 渠道目录",
            load: desktopAPI.listCoreChannels,
            // `channelRefreshTriggerAtom` has no part here: raising it reads the desktop's list
            // alone.
            subscribe: (_, reload) => onCatalogChanged("channels", reload),
            take(channels) {
              store.set(coreChannelsAtom, channels);
              store.set(coreChannelsFailureAtom, null);
            },
            failed(error) {
              console.error("[Core 渠道目录] 加载失败:", error);
              store.set(coreChannelsFailureAtom, failureText(error));
            },
          })
        : () => {},
    () => {
      // With both at null the Core's channels count as unread again, so one Core's list or failure
      // is not taken for another's.
      store.set(coreChannelsAtom, null);
      store.set(coreChannelsFailureAtom, null);
    },
  );
