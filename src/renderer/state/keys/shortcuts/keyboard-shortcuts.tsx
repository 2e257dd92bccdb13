import { isDictationReady, usualTerminalKeys } from "@riziro/shared/global-shortcuts";
import { useEffect, useEffectEvent } from "react";
import { keyText } from "../../../lib/key-text";
import { isMac } from "../../../lib/platform";
import { sayAloud } from "../../../lib/say-aloud";
import { useAppSetting } from "../../settings/app-settings";
import { createShortcutDispatcher } from "./shortcut-dispatcher";
import { shortcuts, type ShortcutId } from "./shortcut-table";

const dispatcher = createShortcutDispatcher(isMac());

/** Shows nothing; while it is there the shortcuts of the window work. */
export function KeyboardShortcuts() {
  const own = useAppSetting("shortcutAccelerators");
  const voiceDictation = useAppSetting("voiceDictation");
  useEffect(() => {
    dispatcher.useOwnAccelerators(own ?? {}, {
      usual: { "toggle-terminal": usualTerminalKeys({ shortcutAccelerators: own, voiceDictation }) },
      resting: isDictationReady({ voiceDictation }) ? [] : ["voice-dictation"],
    });
  }, [own, voiceDictation]);
  useEffect(() => {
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

/**
 * For a part of the window that a key shows and hides: who listens hears which. `isShown` is undefined while the key does
 * something else.
 */
export function useToggleShortcut(
  id: ShortcutId,
  part: string,
  isShown: boolean | undefined,
  toggle: () => void,
): void {
  useShortcut(id, () => {
    toggle();
    if (isShown !== undefined) sayAloud(`${part}已${isShown ? "关闭" : "打开"}`);
  });
}

/** `useShortcut` for outside of a view, until the returned function is called. */
export const onShortcut = (id: ShortcutId, run: () => void): (() => void) => dispatcher.on(id, run);

/** No shortcut does anything until the returned function is called: somebody records a new one. */
export const suspendShortcuts = (): (() => void) => dispatcher.suspend();

/** The keys of who has chosen none. */
export const usualKeysOf = (id: ShortcutId): string => dispatcher.usualKeysOf(id);

/** The other shortcut that already has these keys. */
export const shortcutWith = (keys: string, except: ShortcutId): ShortcutId | undefined =>
  dispatcher.shortcutWith(keys, except);

/** What people are told of a shortcut: `keys` is for menu entries and `KeyHint`, `text` for tooltips. */
export function shortcutOf(id: ShortcutId): { name: string; keys?: string; text?: string } {
  const { name } = shortcuts[id];
  const keys = dispatcher.keysOf(id);
  return keys ? { name, keys, text: keyText(keys) } : { name };
}
