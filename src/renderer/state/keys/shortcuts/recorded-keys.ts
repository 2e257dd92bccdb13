import type { KeyPress } from "./accelerator";

const keyNames: Readonly<Record<string, string>> = {
  " ": "Space",
  "+": "Plus",
  ArrowUp: "Up",
  ArrowDown: "Down",
  ArrowLeft: "Left",
  ArrowRight: "Right",
  Escape: "Esc",
};
const modifierKeys = new Set(["Meta", "Control", "Shift", "Alt", "AltGraph"]);
const worksAlone = /^(F([1-9]|1\d|2[0-4])|Delete)$/i;

interface RecordedKeys {
  /** Empty when what is pressed cannot be a shortcut. */
  keys: string;
  /** More may be pressed yet. */
  isPartial: boolean;
}

/** What a press stands for while somebody records a shortcut. */
export function recordedKeys(press: KeyPress, isMac: boolean): RecordedKeys {
  const held = [
    press.metaKey && isMac && "Cmd",
    press.ctrlKey && "Ctrl",
    press.shiftKey && "Shift",
    press.altKey && "Alt",
  ].filter((name) => name !== false);
  if (modifierKeys.has(press.key)) return { keys: held.join("+"), isPartial: true };

  const key = keyNames[press.key] ?? (press.key.length === 1 ? press.key.toUpperCase() : press.key);
  // With Shift alone people write, mark text and go back through fields.
  const isCommand = held.some((name) => name !== "Shift") || worksAlone.test(key);
  return isCommand ? { keys: [...held, key].join("+"), isPartial: false } : { keys: "", isPartial: true };
}
