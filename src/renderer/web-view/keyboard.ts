import type { ViewKey } from "@riziro/shared/web-view";
import type { Send } from "./connection";
import { modifiersOf } from "./modifiers";

interface KeyboardPorts {
  signal: AbortSignal;
  send: Send;
}

/** The field stands for whatever the person writes into in the page, so that input methods have a place to work. */
export function followKeyboard(field: HTMLTextAreaElement, { signal, send }: KeyboardPorts): void {
  const tell = (event: ViewKey["event"], happened: KeyboardEvent) => {
    const { key, code, keyCode, location, repeat } = happened;
    send({ kind: "key", event, key, code, keyCode, location, isRepeat: repeat, modifiers: modifiersOf(happened) });
  };

  field.addEventListener(
    "keydown",
    (event) => {
      // An input method has taken the key, or a dead one waits for the next.
      if (event.isComposing || event.key === "Process" || event.key === "Dead") return;
      event.preventDefault();
      tell("pressed", event);
    },
    { signal },
  );
  field.addEventListener("keyup", (event) => !event.isComposing && tell("released", event), { signal });

  field.addEventListener(
    "compositionupdate",
    ({ data }) => send({ kind: "compose", text: data, start: data.length, end: data.length }),
    { signal },
  );
  field.addEventListener(
    "compositionend",
    ({ data }) => {
      send({ kind: "write", text: data });
      field.value = "";
    },
    { signal },
  );
}
