import type { Channel } from "@riziro/shared/messages";
import { atom, type PrimitiveAtom } from "jotai";
import { coreNameAtom } from "../core-target/core-target-atoms";

export type ChannelListAtom = PrimitiveAtom<readonly Channel[] | null>;

/** This desktop's own ways to model providers, as the host has them; null until they have been loaded. */
export const desktopChannelsAtom = atom<readonly Channel[] | null>(null);
/** Those of the Core that the window works with. */
export const coreChannelsAtom = atom<readonly Channel[] | null>(null);

/** The channels with which the window's conversations and sessions can work. */
export const channelsAtom = atom((get) =>
  get(get(coreNameAtom) === undefined ? desktopChannelsAtom : coreChannelsAtom),
);

/** Why this desktop's list could not be read. What was read before stays. */
export const channelsFailureAtom = atom<string | null>(null);
/** The same of the Core's. */
export const coreChannelsFailureAtom = atom<string | null>(null);

/** The window has no list, and gets none until somebody has seen to the reason. */
export const areChannelsUnreadableAtom = atom(
  (get) => get(coreNameAtom) === undefined && get(desktopChannelsAtom) === null && get(channelsFailureAtom) !== null,
);

/** Also when they cannot be read. */
export const areChannelsReadAtom = atom((get) => {
  const failureAtom = get(coreNameAtom) === undefined ? channelsFailureAtom : coreChannelsFailureAtom;
  return get(channelsAtom) !== null || get(failureAtom) !== null;
});

/** Raise it to read the list anew. */
export const channelRefreshTriggerAtom = atom(0);

/** Puts a channel as the host has just returned it into the list. */
export const showChannelAtom = atom(
  null,
  (get, set, channel: Channel, listAtom: ChannelListAtom = desktopChannelsAtom) => {
    const channels = get(listAtom) ?? [];
    const isKnown = channels.some(({ id }) => id === channel.id);
    set(listAtom, isKnown ? channels.map((old) => (old.id === channel.id ? channel : old)) : [...channels, channel]);
  },
);

/** By a model's id: what people call it, and whose it is. Where several channels have it, the first one says. */
export const knownModelsAtom = atom((get) => {
  const models = (get(channelsAtom) ?? []).flatMap(({ provider, models }) =>
    models.map(({ id, name }) => [id, { name, provider }] as const),
  );
  return new Map(models.reverse());
});
