/** What pages ask about the app settings, and what every window hears when they or the system's theme change. */
import type { DesktopRuntime } from "@riziro/desktop";
import type { SettingsStore } from "@riziro/storage/settings";
import { APP_ICONS, type AppSettings } from "@riziro/shared/settings";
import type { AutoLaunch } from "./auto-launch";

interface SettingsHandlerPorts {
  desktop: DesktopRuntime;
  settings: SettingsStore;
  autoLaunch: AutoLaunch;
  /** The person has chosen another one, or the system has changed its own. */
  themeChanged(): void;
}

const THEME_KEYS = ["themeMode", "themeStyle", "interfaceVariant"];
const DEVELOPER_KEYS = ["developerModeEnabled", "pluginSystemEnabled"];

/** Answers how the host itself chooses a theme. */
export function registerSettingsHandlers({ desktop, settings, autoLaunch, themeChanged }: SettingsHandlerPorts) {
  const { messages, appearance } = desktop;

  // Whoever has changed one: a page, an import, or the host itself.
  settings.onChange(() =>
    messages.sendToAll("window:answers-outdated", [
      "settings:get",
      "settings:get-auto-launch",
      "voice-dictation:get-settings",
    ]),
  );
  messages.handle("settings:get", () => settings.get());
  messages.handle("settings:update", ({ window }, updates) => {
    const merged = settings.update(updates);
    tellDeveloperMode(updates);
    if (hasAny(updates, THEME_KEYS)) {
      messages.sendToOthers(window, "settings:theme-settings-changed", themeOf(merged));
      themeChanged();
    }
    return merged;
  });
  // Sent while a page closes: a refusal must not throw there.
  messages.handleSync("settings:update-sync", (_, updates) => {
    try {
      settings.update(updates);
      tellDeveloperMode(updates);
      return true;
    } catch {
      return false;
    }
  });

  messages.handle("settings:get-system-theme", () => appearance.isDark);
  appearance.onChanged((isDark) => {
    console.info(`[设置] 系统主题变化: ${isDark ? "深色" : "浅色"}`);
    messages.sendToAll("settings:system-theme-changed", isDark);
    themeChanged();
  });

  // Every window gets its icon from its page, which reads the setting.
  messages.handle("app-icon:set", (_, id) => {
    if (!APP_ICONS.some((icon) => icon.id === id)) return false;
    settings.update({ appIconVariant: id });
    return true;
  });

  messages.handle("settings:get-auto-launch", () => autoLaunch.isOn());
  messages.handle("settings:set-auto-launch", (_, enabled) => autoLaunch.set(enabled === true));

  function tellDeveloperMode(updates: object): void {
    if (!hasAny(updates, DEVELOPER_KEYS)) return;
    const developerModeEnabled = settings.get().developerModeEnabled === true;
    messages.sendToAll("settings:developer-settings-changed", { developerModeEnabled });
  }

  return {
    chooseTheme(theme: Partial<ThemeSettings>): void {
      messages.sendToAll("settings:theme-settings-changed", themeOf(settings.update(theme)));
      themeChanged();
    },
  };
}

type ThemeSettings = Pick<AppSettings, "themeMode" | "themeStyle" | "interfaceVariant">;

function themeOf({ themeMode, themeStyle, interfaceVariant }: AppSettings): ThemeSettings {
  return { themeMode, interfaceVariant, ...(themeStyle !== undefined && { themeStyle }) };
}

function hasAny(updates: object, keys: readonly string[]): boolean {
  return keys.some((key) => Object.hasOwn(updates, key));
}
