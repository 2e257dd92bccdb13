/*
 * Turns a shortcut such as "Ctrl+Shift+K" into the numbers of Windows, and has the desk's process
 * register it under an id. News of that id then runs the callback, until the returned function
 * releases the keys.
 */
import type { Release } from "../../../runtime";
import { ask, hear, repeat, tell } from ".";
import type { DeskOrder } from "./program";

const modifierBits: Readonly<Record<string, number>> = { Alt: 1, Ctrl: 2, Shift: 4, Cmd: 8 };

/** The numbers that Windows has for keys with names, and for signs where they stand on an American keyboard. */
const keyCodes: Readonly<Record<string, number>> = {
  Backspace: 0x08,
  Tab: 0x09,
  Enter: 0x0d,
  Esc: 0x1b,
  Space: 0x20,
  PageUp: 0x21,
  PageDown: 0x22,
  End: 0x23,
  Home: 0x24,
  Left: 0x25,
  Up: 0x26,
  Right: 0x27,
  Down: 0x28,
  Insert: 0x2d,
  Delete: 0x2e,
  Plus: 0xbb,
  ";": 0xba,
  "=": 0xbb,
  ",": 0xbc,
  "-": 0xbd,
  ".": 0xbe,
  "/": 0xbf,
  "`": 0xc0,
  "[": 0xdb,
  "\\": 0xdc,
  "]": 0xdd,
  "'": 0xde,
};

function codeOfKey(key: string): number | undefined {
  if (Object.hasOwn(keyCodes, key)) return keyCodes[key];
  const number = /^F(\d{1,2})$/i.exec(key)?.[1];
  // F1 gives 0x70 and F12 gives 0x7b.
  if (number) return 0x6f + Number(number);
  return /^[a-z0-9]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : undefined;
}

let lastId = 0;

/** Undefined when another program has the keys. */
export async function registerShortcut(keys: string, run: () => void): Promise<Release | undefined> {
  // The sign "+" separates the parts, so its own key is written "Plus".
  const parts = keys.split("+");
  const code = codeOfKey(parts.pop()!);
  if (code === undefined) return undefined;
  const id = ++lastId;
  // Ctrl and Shift give 2 | 4 = 6.
  const modifiers = parts.reduce((bits, name) => bits | (modifierBits[name] ?? 0), 0);
  const wish: DeskOrder = { kind: "keys", id, code, modifiers };
  // False is an answer too; undefined alone keeps ask waiting.
  if (await ask(wish, (news) => (news.kind === "keys" && news.id === id ? news.isTaken : undefined))) return undefined;
  // Repeated from here on, so a refused shortcut is not tried again in a new process.
  const releases = [repeat(wish), hear((news) => news.kind === "pressed" && news.id === id && run())];
  return () => {
    for (const release of releases) release();
    // Starts no process just to free keys.
    tell({ kind: "free-keys", id });
  };
}
