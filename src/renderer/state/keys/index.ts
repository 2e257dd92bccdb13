export { KeyboardNavigation } from "./navigation/keyboard-navigation";
export { onNavigation, type NavigationCommand } from "./navigation/navigation-commands";
export {
  KeyboardShortcuts,
  onShortcut,
  shortcutOf,
  shortcutWith,
  suspendShortcuts,
  useShortcut,
  useToggleShortcut,
  usualKeysOf,
} from "./shortcuts/keyboard-shortcuts";
export { categoryNames, shortcuts, type Shortcut, type ShortcutId } from "./shortcuts/shortcut-table";
export { recordedKeys } from "./shortcuts/recorded-keys";
export { isEditable } from "../../lib/focusable";
export { isInOverlay } from "./key-target";
export { focusHome, focusHomeOfTab, focusInto, focusOnArrival, focusTabView } from "./navigation/marks";
