import type { AppSettings } from "../settings";

/** Keys that the host registers with the system. The page shows them among its own, and people change them there. */
export const globalShortcutKeys = {
  "quick-task": { mac: "Cmd+Shift+Space", other: "Alt+Space" },
  "show-main-window": { mac: "Cmd+Shift+P", other: "Ctrl+Shift+P" },
  "voice-dictation": { mac: "Ctrl+`", other: "Ctrl+`" },
} as const;

export type GlobalShortcutId = keyof typeof globalShortcutKeys;
export const globalShortcutIds = Object.keys(globalShortcutKeys) as GlobalShortcutId[];

/** A key for the whole system is missing in every other program: it is taken only after the person has said yes. */
export function isGlobalShortcutWanted(id: GlobalShortcutId, settings: Readonly<AppSettings>): boolean {
  if (id === "quick-task") return settings.quickTaskEnabled === true;
  if (id === "voice-dictation") return isDictationReady(settings);
  // Who has chosen the keys has said so too.
  return settings.showMainWindowKeyEnabled ?? typeof settings.shortcutAccelerators?.[id] === "string";
}

/** Opens the terminal, until dictation is set up: then these keys begin that, in our windows as everywhere else. */
export const terminalKeys = "Ctrl+`";
const terminalKeysBesideDictation = "Ctrl+Shift+`";

export function usualTerminalKeys(settings: Pick<AppSettings, "shortcutAccelerators" | "voiceDictation">): string {
  const { "voice-dictation": dictation = globalShortcutKeys["voice-dictation"].other } =
    settings.shortcutAccelerators ?? {};
  return isDictationReady(settings) && dictation === terminalKeys ? terminalKeysBesideDictation : terminalKeys;
}

/** Speech becomes words only with a service that the person has an account with. */
export function isDictationReady({ voiceDictation: own }: Pick<AppSettings, "voiceDictation">): boolean {
  return Boolean(own?.enabled && own.appId && own.resourceId && own.hasAccessToken);
}
