/*
 * Mirrors the theme atoms onto classes of the root element and draws nothing itself. While mounted
 * it runs the followers that keep those atoms current; a changed look or variant then reruns the
 * effect that sets its classes.
 */
import { useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { followSkins, loadSkinStyles, removeSkinStyles } from "./skins";
import { storedSkinTone } from "./stored-theme";
import { followThemeSettings } from "./theme-settings";
import { interfaceVariantAtom, skinsAtom, themeLookAtom } from "./theme-state";

/** Keeps the document's marks, and with them every colour, at the theme of the settings. */
export function ThemeInitializer() {
  const store = useStore();
  const { tone, skin } = useAtomValue(themeLookAtom);
  const areSkinsKnown = useAtomValue(skinsAtom) !== null;
  const variant = useAtomValue(interfaceVariantAtom);

  useEffect(() => followThemeSettings(store), [store]);
  useEffect(() => followSkins(store), [store]);

  useEffect(() => {
    const marks = document.documentElement.classList;
    // The spread copies the live class list, since removing entries while walking it would skip
    // some.
    for (const mark of [...marks]) {
      if (mark.startsWith("theme-") || (mark.startsWith("skin-") && mark !== `skin-${skin}`)) marks.remove(mark);
    }
    marks.toggle("dark", tone === "dark");
    if (skin === null) {
      removeSkinStyles();
      return;
    }
    marks.toggle(`skin-${skin}`, true);
    // Before the list is known the tone may be a guess from the id, so it is not stored. The flag
    // is a dependency: the effect runs again once the list arrives, even with tone and skin
    // unchanged.
    if (areSkinsKnown) {
      storedSkinTone.write(tone);
      void loadSkinStyles(skin);
    }
  }, [tone, skin, areSkinsKnown]);

  useEffect(() => {
    const marks = document.documentElement.classList;
    marks.toggle("ui-classic", variant === "classic");
    marks.toggle("ui-modern", variant !== "classic");
  }, [variant]);

  return null;
}
