import { buttonName } from "./second-click";

const actingKeys = new Set(["Enter", " ", "Delete"]);

/**
 * A key that is held down repeats itself, and acts only on what it was pressed on. Otherwise the Enter that has asked for
 * a deletion would confirm it too, before anybody has heard the question.
 */
export function keepHeldKeysInPlace(page: Window = window): void {
  let pressedOn: { target: EventTarget | null; name: string | undefined } | undefined;
  const nameAt = ({ target }: Event) => (target instanceof Element ? buttonName(target) : undefined);
  page.addEventListener(
    "keydown",
    (event) => {
      if (!actingKeys.has(event.key)) return;
      if (!event.repeat) pressedOn = { target: event.target, name: nameAt(event) };
      else if (pressedOn && (event.target !== pressedOn.target || nameAt(event) !== pressedOn.name)) {
        event.preventDefault();
        event.stopImmediatePropagation();
      }
    },
    true,
  );
}
