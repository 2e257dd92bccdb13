export { KeyboardShortcuts, shortcutOf, useShortcut } from "./keyboard-shortcuts";
export { categoryNames, shortcuts, type Shortcut, type ShortcutId } from "./shortcut-table";
