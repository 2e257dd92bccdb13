import { isHoldingKeys } from "../lib/keys-without-place";
import type { Send } from "./connection";
import { isPasteKey } from "./clipboard";
import { typedText, toViewKey } from "./view-key";

interface KeyboardPorts {
  signal: AbortSignal;
  send: Send;
}

/** Whatever these write comes as text. The last two are what programs press that write for a person. */
const withoutMeaning = new Set(["Process", "Dead", "Unidentified", "\0"]);

const modifierKeys = new Set(["Shift", "Control", "Meta", "CapsLock"]);

/** Keys go to the page as they are. What an input method makes of them arrives as text in the unseen field. */
export function followKeyboard(view: HTMLElement, field: HTMLTextAreaElement, { signal, ...ports }: KeyboardPorts) {
  /** An input method gives its word also to a field that has just lost the keys. */
  const send: Send = (action) => isHoldingKeys() || ports.send(action);
  const isOurs = ({ target }: Event) => target === view || target === field;
  /** An input method has taken the key, or a dead one waits for the next. */
  const isTaken = ({ isComposing, key }: KeyboardEvent) => isComposing || withoutMeaning.has(key);

  let writing: KeyboardEvent | undefined;
  /** The window moves on to its next control by the next Tab key. */
  let isLetGo = false;
  view.addEventListener("pointerdown", () => (isLetGo = false), { signal });

  view.addEventListener(
    "keydown",
    (event) => {
      if (!isOurs(event) || isTaken(event) || isPasteKey(event)) return;
      const leaves = isLetGo && event.key === "Tab";
      if (!modifierKeys.has(event.key)) isLetGo = false;
      if (leaves) return;
      const text = typedText(event);
      writing = event.target === field && text >= " " && !event.altKey ? event : undefined;
      if (writing) return;
      // After a key that is held back the browser also swallows the next sign that an input method writes.
      if (!modifierKeys.has(event.key)) event.preventDefault();
      send(toViewKey("pressed", event, text));
    },
    { signal },
  );
  field.addEventListener(
    "beforeinput",
    (event) => {
      if (!writing || event.isComposing || event.inputType !== "insertText") return;
      event.preventDefault();
      send(toViewKey("pressed", writing, event.data ?? ""));
      writing = undefined;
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
  // Dead keys, palettes of signs and dictation write only by this event.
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

  return { letGo: () => void (isLetGo = true) };
}
