import type { Release } from "../../../runtime";
import { screenServer, type ScreenServer } from "./connection";

const modifierBits: Readonly<Record<string, number>> = { Shift: 1, Ctrl: 4, Alt: 8, Cmd: 64 };
/** Caps lock and number lock must not matter. */
const lockBits = [0, 2, 16, 18];
const countedBits = 1 | 4 | 8 | 64;

/** What the server calls the keys that have names. Function keys and letters follow rules. */
const keySymbols: Readonly<Record<string, number>> = {
  Space: 0x20,
  Plus: 0x2b,
  Esc: 0xff1b,
  Enter: 0xff0d,
  Tab: 0xff09,
  Backspace: 0xff08,
  Delete: 0xffff,
  Left: 0xff51,
  Up: 0xff52,
  Right: 0xff53,
  Down: 0xff54,
  Home: 0xff50,
  End: 0xff57,
  PageUp: 0xff55,
  PageDown: 0xff56,
  Insert: 0xff63,
};

/** Undefined when another program has the keys, or no key of this keyboard is meant. */
export async function grabShortcut(keys: string, run: () => void): Promise<Release | undefined> {
  const server = await screenServer();
  const { client, root } = server;
  const parts = keys.split("+");
  const symbol = symbolOf(parts.pop()!);
  const modifiers = parts.reduce((bits, name) => bits | (modifierBits[name] ?? 0), 0);
  const code = symbol === undefined ? undefined : await codeOf(server, symbol);
  if (code === undefined) return undefined;

  const release = () => lockBits.forEach((locks) => client.UngrabKey(root, code, modifiers | locks));
  const isTaken = await server.isRefused(() =>
    lockBits.forEach((locks) => client.GrabKey(root, 0, modifiers | locks, code, 1, 1)),
  );
  if (isTaken) {
    release();
    return undefined;
  }
  let isGrabbed = true;
  let releasedAt: number | undefined;
  client.on("event", (event) => {
    if (!isGrabbed || (event.name !== "KeyPress" && event.name !== "KeyRelease") || event.keycode !== code) return;
    if (event.name === "KeyRelease") releasedAt = event.time;
    // A key that is held comes again and again, each time released and pressed in one moment.
    else if (event.time !== releasedAt && (event.buttons & countedBits) === modifiers) run();
  });
  return () => {
    isGrabbed = false;
    release();
  };
}

export function symbolOf(key: string): number | undefined {
  if (Object.hasOwn(keySymbols, key)) return keySymbols[key];
  const number = /^F(\d{1,2})$/i.exec(key)?.[1];
  if (number) return 0xffbd + Number(number);
  return key.length === 1 ? key.toLowerCase().charCodeAt(0) : undefined;
}

export async function codeOf(
  { client, ask, firstKey, lastKey }: ScreenServer,
  symbol: number,
): Promise<number | undefined> {
  const rows = await ask<number[][]>((answer) => client.GetKeyboardMapping(firstKey, lastKey - firstKey + 1, answer));
  const index = rows.findIndex((row) => row.slice(0, 2).includes(symbol));
  return index < 0 ? undefined : firstKey + index;
}
