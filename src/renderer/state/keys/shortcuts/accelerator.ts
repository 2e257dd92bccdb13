/** The keys of a shortcut, as a key press is compared with them. */
export interface Accelerator {
  /**
   * These four flags are compared exactly, so a modifier held in excess spoils a match, apart from
   * Shift with "=".
   */
  readonly cmd: boolean;
  readonly ctrl: boolean;
  readonly shift: boolean;
  readonly alt: boolean;
  /** Empty when the shortcut is made of modifiers only. */
  readonly key: string;
}

export type KeyPress = Pick<KeyboardEvent, "key" | "metaKey" | "ctrlKey" | "shiftKey" | "altKey">;

type Modifier = "cmd" | "ctrl" | "shift" | "alt";

/**
 * Looked up in lower case. The words for the command key mean `metaKey` on every system; only
 * `cmdorctrl` and `commandorcontrol` depend on it.
 */
const modifierWords: Readonly<Record<string, Modifier>> = {
  cmd: "cmd",
  command: "cmd",
  meta: "cmd",
  super: "cmd",
  ctrl: "ctrl",
  control: "ctrl",
  shift: "shift",
  alt: "alt",
  option: "alt",
};
/**
 * Spelled as `KeyboardEvent.key` gives them, since they are compared with the raw press.
 */
const modifierKeys: ReadonlySet<string> = new Set(["Meta", "Control", "Shift", "Alt"]);

/** The names that people, keyboards and numeric pads have for one key. */
const sameKeys: Readonly<Record<string, string>> = {
  escape: "esc",
  " ": "space",
  spacebar: "space",
  arrowup: "up",
  arrowdown: "down",
  arrowleft: "left",
  arrowright: "right",
  return: "enter",
  del: "delete",
  "+": "plus",
  // With Shift.
  "~": "`",
};
/**
 * From the key of an accelerator to further pressed names that fit it. These have been through
 * `normalKey`, which is why "+" stands here as "plus".
 */
const zoomKeys: Readonly<Record<string, readonly string[]>> = {
  "=": ["plus", "add", "numadd"],
  "-": ["subtract", "numsub"],
};

/**
 * Without a Mac "CmdOrCtrl+B" gives `ctrl` and the key "b". As "+" divides the tokens, the plus
 * key has to be written "Plus".
 */
export function parseAccelerator(text: string, isMac: boolean): Accelerator {
  const modifiers = new Set<Modifier>();
  const tokens = text.split("+").map((token) => token.trim());
  const modifierOf = (token: string) => {
    const word = token.toLowerCase();
    if (word === "cmdorctrl" || word === "commandorcontrol") return isMac ? "cmd" : "ctrl";
    return Object.hasOwn(modifierWords, word) ? modifierWords[word] : undefined;
  };
  // The last token is the key unless all are modifiers, as in "Shift+Alt". `pop` takes it off the
  // list, so the loop below sees just what stands before it.
  const isOnlyModifiers = tokens.every(modifierOf);
  const key = isOnlyModifiers ? "" : normalKey(tokens.pop()!);
  for (const token of tokens) {
    const modifier = modifierOf(token);
    if (modifier) modifiers.add(modifier);
  }
  return {
    cmd: modifiers.has("cmd"),
    ctrl: modifiers.has("ctrl"),
    shift: modifiers.has("shift"),
    alt: modifiers.has("alt"),
    key,
  };
}

export function matchesShortcut(press: KeyPress, { cmd, ctrl, shift, alt, key }: Accelerator): boolean {
  if (press.metaKey !== cmd || press.ctrlKey !== ctrl || press.altKey !== alt) return false;
  // Many keyboards have "+" above "=".
  const isAnyShift = key === "=" && !shift && (press.key === "=" || press.key === "+");
  // "Ctrl+=" therefore fits "=" and "+" with or without Shift, while "Ctrl+Shift+=" still demands
  // it.
  if (!isAnyShift && press.shiftKey !== shift) return false;
  // The flags already agree here; this keeps "Shift+Alt" from firing when x is pressed with both
  // held.
  if (key === "") return modifierKeys.has(press.key);
  const pressed = normalKey(press.key);
  return pressed === key || (zoomKeys[key]?.includes(pressed) ?? false);
}

/**
 * Both the written key and the pressed one pass through here, so "Esc" and "Escape" meet as "esc",
 * and Shift with "`" still fits when it arrives as "~".
 */
function normalKey(name: string): string {
  const key = name.toLowerCase();
  return Object.hasOwn(sameKeys, key) ? sameKeys[key]! : key;
}
