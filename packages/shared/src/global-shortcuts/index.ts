import type { AppSettings } from "../settings";

/** Keys that the host registers with the system. The page shows them among its own, and people change them there. */
export const globalShortcutKeys = {
  "quick-task": { mac: "Cmd+Shift+Space", other: "Alt+Space" },
  "show-main-window": { mac: "Cmd+Shift+P", other: "Ctrl+Shift+P" },
} as const;

export type GlobalShortcutId = keyof typeof globalShortcutKeys;
export const globalShortcutIds = Object.keys(globalShortcutKeys) as GlobalShortcutId[];

/** A key for the whole system is missing in every other program: it is taken only after the person has said yes. */
export function isGlobalShortcutWanted(id: GlobalShortcutId, settings: Readonly<AppSettings>): boolean {
  if (id === "quick-task") return settings.quickTaskEnabled === true;
  // Who has chosen the keys has said so too.
  return settings.showMainWindowKeyEnabled ?? typeof settings.shortcutAccelerators?.[id] === "string";
}
