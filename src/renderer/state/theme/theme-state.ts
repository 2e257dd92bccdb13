import type { SkinInfo } from "@riziro/shared/messages";
import { atom } from "jotai";
import { storedMode, storedSkinTone, storedStyle, storedVariant } from "./stored-theme";
import { themeLook } from "./theme-rules";

export const themeModeAtom = atom(storedMode.read());
/** With the mode "special" the id of a skin; "default" means none. */
export const themeStyleAtom = atom(storedStyle.read());
export const interfaceVariantAtom = atom(storedVariant.read());
export const systemDarkAtom = atom(window.matchMedia("(prefers-color-scheme: dark)").matches);
/** The installed skins; null until they have been loaded. */
export const skinsAtom = atom<readonly SkinInfo[] | null>(null);

/** The colours and the skin that the window shows. */
export const themeLookAtom = atom((get) =>
  themeLook(
    { mode: get(themeModeAtom), style: get(themeStyleAtom) },
    { systemDark: get(systemDarkAtom), skins: get(skinsAtom), lastSkinTone: storedSkinTone.read() },
  ),
);
