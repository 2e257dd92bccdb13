type Key = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">;

const alone = new Set(["F1", "F7", "BrowserBack", "BrowserForward", "BrowserHome"]);
const withAlt = new Set(["ArrowLeft", "ArrowRight", "Home"]);
/** Close, new, tab, print, save, open, source, bookmark, downloads, history. */
const withControl = new Set("wntpsoudjh");
/** The same on macOS, where H hides the application; back, forward and the settings are here. */
const withCommand = new Set("wntpsoudjy[],");

/**
 * Whether a browser would leave, close or print the page for this key, or open a page of its own. The keys that reload
 * the page keep their meaning: the host hears of it first and lets the page save.
 */
export function isBrowserKey({ key, ctrlKey, metaKey, altKey }: Key, platform: string): boolean {
  const isMac = platform === "darwin";
  if (isMac ? metaKey : ctrlKey) return !altKey && (isMac ? withCommand : withControl).has(key.toLowerCase());
  return altKey ? !isMac && withAlt.has(key) : alone.has(key);
}
