/** What an agent may press: a key that moves or confirms, alone or with others held, or a text. */
import { modifierBits } from "@riziro/shared/web-view";
import type { PageCommands } from "../page/live-page";

const LONGEST_TEXT = 10_000;

/** By name, with the number that programs know it by. */
const keyCodes: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
};
const held: Readonly<Record<string, number>> = {
  Shift: modifierBits.shift,
  Control: modifierBits.control,
  Ctrl: modifierBits.control,
  Alt: modifierBits.alt,
  Meta: modifierBits.meta,
};

interface KeyPress {
  key: string;
  code: string;
  keyCode: number;
  modifiers: number;
}

type BrowserPressInput = ({ kind: "key"; name: string } & KeyPress) | { kind: "text"; text: string };

export function parseBrowserPress(input: string): BrowserPressInput {
  const names = input.split("+");
  const key = names.pop()!;
  const isHeld = names.length > 0 && names.every((name) => Object.hasOwn(held, name));
  const modifiers = isHeld ? names.reduce((sum, name) => sum | held[name]!, 0) : 0;
  if (Object.hasOwn(keyCodes, key) && (names.length === 0 || isHeld)) {
    return { kind: "key", name: input, ...keyNamed(key), modifiers };
  }
  if (isHeld && /^[a-z]$/i.test(key)) {
    const letter = key.toUpperCase();
    return {
      kind: "key",
      name: input,
      key: key.toLowerCase(),
      code: `Key${letter}`,
      modifiers,
      keyCode: letter.charCodeAt(0),
    };
  }
  if (input === "Space") return { kind: "text", text: " " };
  if (input === "") throw new Error("BrowserPress 需要导航键或非空文本。");
  if (input.length > LONGEST_TEXT) throw new Error(`单次输入不能超过 ${LONGEST_TEXT} 个字符。`);
  // eslint-disable-next-line no-control-regex -- that is what we look for
  if (/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/.test(input)) throw new Error("输入文本包含不支持的控制字符。");
  return { kind: "text", text: input };
}

/** A space also does what a key does: buttons and boxes listen to it. */
export const SPACE: KeyPress = { key: " ", code: "Space", keyCode: 32, modifiers: 0 };
/** What some keys write. */
const written: Readonly<Record<string, string>> = { Enter: "\r", " ": " " };

export const keyNamed = (key: string): KeyPress => ({ key, code: key, keyCode: keyCodes[key]!, modifiers: 0 });

export async function pressKey({ key, code, keyCode, modifiers }: KeyPress, { send }: PageCommands): Promise<void> {
  const text = modifiers === 0 && key in written ? { text: written[key] } : {};
  const shared = { key, code, modifiers, windowsVirtualKeyCode: keyCode };
  // The page gets them in this order.
  await Promise.all([
    send("Input.dispatchKeyEvent", { type: "text" in text ? "keyDown" : "rawKeyDown", ...shared, ...text }),
    send("Input.dispatchKeyEvent", { type: "keyUp", ...shared }),
  ]);
}
