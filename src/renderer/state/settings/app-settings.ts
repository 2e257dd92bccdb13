import { defaultAppSettings, type AppSettings } from "@riziro/shared/settings";
import { atom, useAtomValue, type createStore } from "jotai";
import { useMemo } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { followHost } from "../../lib/follow-host";
import { toast } from "../../lib/toast";

type Change = Partial<Omit<AppSettings, "voiceDictation">>;

const storedAtom = atom(defaultAppSettings());
const unsavedAtom = atom<readonly Change[]>([]);

/** The user's preferences as the host has them, with what is being saved laid over them. */
export const appSettingsAtom = atom((get) =>
  get(unsavedAtom).reduce<AppSettings>((settings, change) => ({ ...settings, ...change }), get(storedAtom)),
);

/** One setting. The view is drawn again only when that one changes. */
export function useAppSetting<Key extends keyof AppSettings>(key: Key): AppSettings[Key] {
  return useAtomValue(useMemo(() => atom((get) => get(appSettingsAtom)[key]), [key]));
}

/** In force at once. What the host refuses is taken back, and the user is told. Answers whether it was saved. */
export const updateAppSettingsAtom = atom(null, async (_, set, change: Change, failure: string = "设置没能保存") => {
  set(unsavedAtom, (changes) => [...changes, change]);
  try {
    set(storedAtom, await desktopAPI.updateSettings(change));
    return true;
  } catch (error) {
    toast.error(failure, { description: failureText(error) });
    return false;
  } finally {
    set(unsavedAtom, (changes) => changes.filter((each) => each !== change));
  }
});

/** Keeps `appSettingsAtom` current; returns the end of it. */
export function followAppSettings(store: ReturnType<typeof createStore>): () => void {
  return followHost<AppSettings>({
    name: "设置",
    load: desktopAPI.getSettings,
    take: (settings) => store.set(storedAtom, settings),
  });
}
