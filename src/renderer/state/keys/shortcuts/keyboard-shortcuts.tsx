import { useEffect, useEffectEvent } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { keyText } from "../../../ui/key-text";
import { createShortcutDispatcher } from "./shortcut-dispatcher";
import { shortcuts, type ShortcutId } from "./shortcut-table";

const dispatcher = createShortcutDispatcher(document.documentElement.dataset.platform === "darwin");

/** Shows nothing; while it is there the shortcuts of the window work. */
export function KeyboardShortcuts() {
  useEffect(() => {
    desktopAPI.getSettings().then(
      ({ shortcutAccelerators = {} }) => dispatcher.useOwnAccelerators(shortcutAccelerators),
      (error: unknown) => console.error("[快捷键] 读取设置失败:", error),
    );
    window.addEventListener("keydown", dispatcher.dispatch, true);
    return () => window.removeEventListener("keydown", dispatcher.dispatch, true);
  }, []);
  return null;
}

/**
 * Does something for a shortcut while the view is there and `isActive`. A dialog registers its own as exclusive: it
 * then takes the key from everybody else.
 */
export function useShortcut(
  id: ShortcutId,
  run: () => void,
  { exclusive = false, isActive = true }: { exclusive?: boolean; isActive?: boolean } = {},
): void {
  const onPress = useEffectEvent(run);
  useEffect(
    () => (isActive ? dispatcher.on(id, () => onPress(), { exclusive }) : undefined),
    [id, exclusive, isActive],
  );
}

/** What people are told of a shortcut: `keys` is for menu entries and `KeyHint`, `text` for tooltips. */
export function shortcutOf(id: ShortcutId): { name: string; keys?: string; text?: string } {
  const { name } = shortcuts[id];
  const keys = dispatcher.keysOf(id);
  return keys ? { name, keys, text: keyText(keys) } : { name };
}
