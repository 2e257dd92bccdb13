/** Keys that the host registers with the system. The page shows them among its own, and people change them there. */
export const globalShortcutKeys = {
  "quick-task": { mac: "Cmd+Shift+Space", other: "Alt+Space" },
  "show-main-window": { mac: "Cmd+Shift+P", other: "Ctrl+Shift+P" },
} as const;

export type GlobalShortcutId = keyof typeof globalShortcutKeys;
