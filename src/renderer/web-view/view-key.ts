/*
 * Puts keys and held modifiers into the form in which they are sent to the page.
 */
import { modifierBits, type ViewKey } from "@riziro/shared/web-view";

type Pressed = Pick<KeyboardEvent, "altKey" | "ctrlKey" | "metaKey" | "shiftKey">;

export const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Pressed): number =>
  (altKey ? modifierBits.alt : 0) |
  (ctrlKey ? modifierBits.control : 0) |
  (metaKey ? modifierBits.meta : 0) |
  (shiftKey ? modifierBits.shift : 0);

export function toViewKey(event: ViewKey["event"], happened: KeyboardEvent, text = ""): ViewKey {
  const { key, code, keyCode, location, repeat } = happened;
  return { kind: "key", event, key, code, keyCode, location, isRepeat: repeat, modifiers: modifiersOf(happened), text };
}

/** What a key writes by itself. */
export function typedText(pressed: KeyboardEvent): string {
  if (pressed.key === "Enter") return "\r";
  // AltGr can report Ctrl too, and its signs are still text: AltGr+Q writes "@" on a German
  // keyboard.
  const isCommand = (pressed.ctrlKey || pressed.metaKey) && !pressed.getModifierState("AltGraph");
  // Spreading counts code points, so "😀" is one sign, while "ArrowLeft" is a name and writes
  // nothing.
  return isCommand || [...pressed.key].length > 1 ? "" : pressed.key;
}
