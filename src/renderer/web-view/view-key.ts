import { modifierBits, type ViewKey } from "@riziro/shared/web-view";

type Pressed = Pick<KeyboardEvent, "altKey" | "ctrlKey" | "metaKey" | "shiftKey">;

export const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Pressed): number =>
  (altKey ? modifierBits.alt : 0) |
  (ctrlKey ? modifierBits.control : 0) |
  (metaKey ? modifierBits.meta : 0) |
  (shiftKey ? modifierBits.shift : 0);

export function toViewKey(event: ViewKey["event"], happened: KeyboardEvent): ViewKey {
  const { key, code, keyCode, location, repeat } = happened;
  return { kind: "key", event, key, code, keyCode, location, isRepeat: repeat, modifiers: modifiersOf(happened) };
}
