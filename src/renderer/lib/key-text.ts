import { isMac } from "./platform";

const macNames: Record<string, string> = {
  Mod: "⌘",
  Cmd: "⌘",
  Ctrl: "⌃",
  Alt: "⌥",
  Shift: "⇧",
  Enter: "↩",
  Backspace: "⌫",
  Delete: "⌦",
};
const otherNames: Record<string, string> = { Mod: "Ctrl", Cmd: "Ctrl" };

/** A shortcut such as "Mod+Shift+P", written as people of this system know it. */
export function keyText(keys: string): string {
  const names = keys.split("+").map((key) => (isMac() ? macNames : otherNames)[key] ?? key);
  return names.join(isMac() ? "" : "+");
}
