import { atom } from "jotai";
import { atomWithReset } from "jotai/utils";
import type { Store } from "../core-target/core-target-atoms";

export type SettingsTabId =
  | "general"
  | "usage"
  | "appearance"
  | "shortcuts"
  | "composer-toolbar"
  | "channels"
  | "agent"
  | "prompts"
  | "tools"
  | "bots"
  | "environments"
  | "proxy"
  | "account"
  | "devices"
  | "credits"
  | "subscription"
  | "openapi"
  | "about"
  | "developer"
  | "plugins"
  | "data-management";

export const settingsOpenAtom = atom(false);

/** Counts how often the person was led to something that lies under the settings. They close then, not past unsaved edits. */
export const ledBelowSettingsAtom = atom(0);

export const leadBelowSettings = (store: Store) => store.set(ledBelowSettingsAtom, (count) => count + 1);

/** The tab to show. It stays when the settings close, so that they open again where they were left. */
export const settingsActiveTabAtom = atom<SettingsTabId | null>(null);

/** Opens the settings at a tab, or where they were left. */
export const openSettingsAtom = atom(null, (_get, set, tab?: SettingsTabId) => {
  if (tab) set(settingsActiveTabAtom, tab);
  set(settingsOpenAtom, true);
});

/** Of the connections, the one that is shown. Each visit begins with the phone, unless somebody leads elsewhere. */
export const shownConnectionAtom = atomWithReset("kelvo");

/** Somebody asked for a new channel elsewhere, of the provider with this name or address: the channels tab begins one. */
export const newChannelWantedAtom = atom<string | null>(null);

/** Somebody wanted to speak without an account for it: the fields for one take the focus and set this back. */
export const speechAccessWantedAtom = atom(false);

export const askSpeechAccessAtom = atom(null, (_get, set) => {
  set(speechAccessWantedAtom, true);
  set(openSettingsAtom, "general");
});

/** Opens the settings where a new channel is set up. */
export const addChannelAtom = atom(null, (_get, set) => {
  set(newChannelWantedAtom, "");
  set(openSettingsAtom, "channels");
});
