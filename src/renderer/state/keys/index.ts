export { KeyboardNavigation } from "./navigation/keyboard-navigation";
export { onNavigation, type NavigationCommand, type NavigationHandler } from "./navigation/navigation-commands";
export { KeyboardShortcuts, shortcutOf, useShortcut } from "./shortcuts/keyboard-shortcuts";
export { categoryNames, shortcuts, type Shortcut, type ShortcutId } from "./shortcuts/shortcut-table";
export { isEditable } from "./key-target";
export { focusHome, focusInto } from "./navigation/marks";
