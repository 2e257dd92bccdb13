/**
 * Runs in every document. Our windows are no browser: whatever key the page itself has no use for must not open the
 * browser's search bar, its task manager, its downloads or its developer tools. What edits text, loads the page again,
 * zooms or fills the screen stays.
 */
export const browserKeysScript = `
if (window === top) {
  const lettersOfText = "acvxyz";
  const isBrowserKey = ({ key, ctrlKey, metaKey, altKey, shiftKey }) => {
    // Shift+F10 opens the menu of what has the focus.
    if (key === "F10") return !shiftKey;
    if (/^F([1-9]|1[0-9])$/.test(key)) return key !== "F5" && key !== "F11";
    if (key === "Escape") return shiftKey;
    if (altKey && !ctrlKey) return key === "Home" || /^[a-z]$/i.test(key);
    if (!(ctrlKey || metaKey) || !/^([a-z]|Delete|Tab)$/i.test(key)) return false;
    if (key === "Delete") return shiftKey;
    const letter = key.toLowerCase();
    if (letter === "r" || (metaKey && "qhm".includes(letter))) return false;
    return shiftKey ? letter !== "v" && letter !== "z" : !lettersOfText.includes(letter);
  };
  addEventListener("keydown", (event) => isBrowserKey(event) && event.preventDefault());
}`;
