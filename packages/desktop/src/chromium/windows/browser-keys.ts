const isBrowserKey = `({ key, code, ctrlKey, metaKey, altKey, shiftKey }) => {
  // On macOS Ctrl edits text and Option writes signs. With Cmd, Ctrl is the system's and Option the browser's.
  if (/mac/i.test(navigator.userAgent) && (ctrlKey || altKey) && /^Key/.test(code)) {
    return metaKey && !ctrlKey && !/^Key[HM]$/.test(code);
  }
  // Shift+F10 opens the menu of what has the focus.
  if (key === "F10") return !shiftKey;
  if (/^F([1-9]|1[0-9])$/.test(key)) return key !== "F5" && key !== "F11";
  if (key === "Escape") return shiftKey;
  if (altKey && !ctrlKey) return key === "Home" || /^[a-z]$/i.test(key);
  if (!(ctrlKey || metaKey) || !/^([a-z]|Delete|Tab)$/i.test(key)) return false;
  if (key === "Delete") return shiftKey;
  const letter = key.toLowerCase();
  if (letter === "r" || (metaKey && "qhm".includes(letter))) return false;
  return shiftKey ? letter !== "v" && letter !== "z" : !"acvxyz".includes(letter);
}`;

/**
 * Runs in every document. Our windows are no browser: whatever key the page itself has no use for must not open the
 * browser's search bar, its task manager, its downloads or its developer tools. What edits text, loads the page again,
 * zooms or fills the screen stays.
 */
export const browserKeysScript = `
if (window === top) {
  const isBrowserKey = ${isBrowserKey};
  addEventListener("keydown", (event) => isBrowserKey(event) && event.preventDefault());
}`;

/**
 * Runs in a frame with foreign content, out of its sight. While that has the focus our page hears no key, and its shortcuts
 * would be the browser's: Ctrl+W closed the whole window. What a person presses and the content has no use for is told
 * to `tell`, as the description of a `KeyboardEvent`.
 */
export const framedKeysScript = (tell: string, hasDeveloperTools: boolean) => `{
  const isBrowserKey = ${isBrowserKey};
  const isTool = ({ key, shiftKey }) => key === "F12" || (shiftKey && /^[ij]$/i.test(key));
  const isShortcut = (event) =>
    (event.ctrlKey || event.metaKey || event.altKey) &&
    !event.getModifierState("AltGraph") &&
    /^[^acvxyz]$/i.test(event.key);
  const pass = (event) => {
    if (!event.isTrusted || event.defaultPrevented || (${hasDeveloperTools} && isTool(event))) return;
    // Some shortcuts wait for the key that is held.
    const isReleased = event.type === "keyup" && /^(Control|Meta|Alt)$/.test(event.key);
    const isForBrowser = event.type === "keydown" && isBrowserKey(event);
    if (isForBrowser) event.preventDefault();
    if (!isReleased && !isForBrowser && !(event.type === "keydown" && isShortcut(event))) return;
    const { type, key, code, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
    ${tell}(JSON.stringify({ type, key, code, ctrlKey, metaKey, altKey, shiftKey, repeat }));
  };
  addEventListener("keydown", pass);
  addEventListener("keyup", pass);
}`;

/** Has our own page hear it. */
export const pressedAgain = (described: string): string =>
  `{
    const { type, ...init } = ${JSON.stringify(JSON.parse(described))};
    document.activeElement?.dispatchEvent(new KeyboardEvent(type, { ...init, bubbles: true, cancelable: true }));
  }`;
