import type { Send } from "./connection";
import { isPasteKey } from "./clipboard";
import { toViewKey } from "./view-key";

interface KeyboardPorts {
  signal: AbortSignal;
  send: Send;
}

/** Whatever these write comes as text. The last two are what programs press that write for a person. */
const withoutMeaning = new Set(["Process", "Dead", "Unidentified", "\0"]);

/** Keys go to the page as they are. What an input method makes of them arrives as text in the unseen field. */
export function followKeyboard(view: HTMLElement, field: HTMLTextAreaElement, { signal, send }: KeyboardPorts): void {
  const isOurs = ({ target }: Event) => target === view || target === field;
  /** An input method has taken the key, or a dead one waits for the next. */
  const isTaken = ({ isComposing, key }: KeyboardEvent) => isComposing || withoutMeaning.has(key);

  view.addEventListener(
    "keydown",
    (event) => {
      if (!isOurs(event) || isTaken(event) || isPasteKey(event)) return;
      event.preventDefault();
      send(toViewKey("pressed", event));
    },
    { signal },
  );
  view.addEventListener("keyup", (event) => isOurs(event) && !isTaken(event) && send(toViewKey("released", event)), {
    signal,
  });

  field.addEventListener(
    "compositionupdate",
    ({ data }) => send({ kind: "compose", text: data, start: data.length, end: data.length }),
    { signal },
  );
  field.addEventListener(
    "compositionend",
    ({ data }) => send(data ? { kind: "write", text: data } : { kind: "compose", text: "", start: 0, end: 0 }),
    { signal },
  );
  // Also what a dead key, a palette of signs or dictation has written.
  field.addEventListener(
    "input",
    (event) => {
      const { isComposing, inputType, data } = event as InputEvent;
      if (isComposing) return;
      if (inputType === "insertText" && data) send({ kind: "write", text: data });
      field.value = "";
    },
    { signal },
  );
}
