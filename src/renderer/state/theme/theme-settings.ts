/*
 * Carries theme values from the host and from the person's choice into the theme atoms and the
 * page's storage. Loaded or announced settings pass through showSaved, which fills gaps with
 * defaults, and then show, which writes them. A choice goes straight to show and is saved
 * afterwards.
 */
import type { AppSettings } from "@riziro/shared/settings";
import type { createStore } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { appSettingsAtom, updateAppSettingsAtom } from "../settings/app-settings";
import { storedMode, storedStyle, storedVariant } from "./stored-theme";
import { interfaceVariantAtom, systemDarkAtom, themeModeAtom, themeStyleAtom } from "./theme-state";

type Store = ReturnType<typeof createStore>;
type ThemeSettings = Pick<AppSettings, "themeMode" | "themeStyle" | "interfaceVariant">;

/** Keeps the page's theme at what the settings and the operating system say. */
export function followThemeSettings(store: Store): () => void {
  const releases = [
    followHost<ThemeSettings>({
      name: "主题",
      async load() {
        const settings = await desktopAPI.getSettings();
        // An empty style is replaced by the one the page has, say "ocean"; otherwise showSaved
        // would turn it into "default".
        return { ...settings, themeStyle: settings.themeStyle || store.get(themeStyleAtom) };
      },
      subscribe: desktopAPI.onThemeSettingsChanged,
      take: (settings) => showSaved(store, settings),
    }),
    followHost<boolean>({
      name: "系统外观",
      load: desktopAPI.getSystemTheme,
      subscribe: desktopAPI.onSystemThemeChanged,
      take: (isDark) => store.set(systemDarkAtom, isDark),
    }),
  ];
  return () => releases.forEach((release) => release());
}

/**
 * Shows a theme at once and saves it; the host tells the other windows. When saving fails the user is told, and the old
 * theme returns.
 */
export async function chooseTheme(store: Store, choice: Partial<ThemeSettings>, failure: string): Promise<void> {
  show(store, choice);
  // Rolling back through showSaved matters: show alone skips empty fields and would leave the
  // failed choice standing. The settings are read after the wait, not copied before it.
  if (!(await store.set(updateAppSettingsAtom, choice, failure))) showSaved(store, store.get(appSettingsAtom));
}

const showSaved = (store: Store, { themeMode, themeStyle, interfaceVariant }: ThemeSettings): void =>
  show(store, {
    themeMode,
    themeStyle: themeStyle || "default",
    interfaceVariant: interfaceVariant || "classic",
  });

/**
 * Atom and storage are written in pairs, so the next page starts with what this one shows. Absent
 * or empty fields are skipped: { themeMode: "dark" } leaves style and variant alone.
 */
function show(store: Store, { themeMode, themeStyle, interfaceVariant }: Partial<ThemeSettings>): void {
  if (themeMode) {
    store.set(themeModeAtom, themeMode);
    storedMode.write(themeMode);
  }
  if (themeStyle) {
    store.set(themeStyleAtom, themeStyle);
    storedStyle.write(themeStyle);
  }
  if (interfaceVariant) {
    store.set(interfaceVariantAtom, interfaceVariant);
    storedVariant.write(interfaceVariant);
  }
}
