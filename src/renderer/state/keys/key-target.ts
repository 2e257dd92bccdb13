/** What has the focus may use some keys itself, which then mean nothing else: `data-own-keys="b k"`, with Ctrl or Command. */
export function isOwnKey({ target, key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  if (!(target instanceof Element) || !(ctrlKey || metaKey) || shiftKey || altKey) return false;
  const own = target.closest<HTMLElement>("[data-own-keys]")?.dataset.ownKeys;
  return own?.split(" ").includes(key.toLowerCase()) === true;
}

/** Whether a dialog or a menu has the key: what lies behind it must not move. */
export function isInOverlay(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest("[role=dialog], [role=alertdialog], [role=menu]") !== null;
}

/**
 * Whether a terminal has the focus and its shell knows this key. Nothing of ours may take it away: Ctrl+C, Ctrl+W and
 * Ctrl+L mean something there. With Cmd, with Ctrl and Shift, and with Ctrl and most signs no shell is spoken to.
 */
export function isForShell({ target, key, ctrlKey, shiftKey, metaKey }: KeyboardEvent): boolean {
  if (!(target instanceof Element) || !target.closest("[data-terminal-id]") || metaKey) return false;
  return !ctrlKey || (!shiftKey && (key.length > 1 || /[a-z@[\\\]^_ ]/i.test(key)));
}
