import type { ViewChoice, ViewOption } from "@riziro/shared/web-view";
import type { Send } from "./connection";

interface ChoicePorts {
  send: Send;
  /** Takes the keys back to the page. */
  onClosed(): void;
}

/**
 * Lets the person choose with the window's own browser: an unseen field of the same kind stands over that of the page and
 * opens its menu, calendar or palette.
 */
export function openChoice(view: HTMLElement, choice: ViewChoice, { send, onClosed }: ChoicePorts): void {
  view.querySelector("[data-choice]")?.remove();
  const control = choice.type === "list" ? createMenu(choice.options) : createPicker(choice);
  const { x, y, width, height } = choice.area;
  control.dataset.choice = "";
  control.tabIndex = -1;
  control.setAttribute("aria-label", "网页中的选项");
  Object.assign(control.style, {
    position: "absolute",
    left: `${x}px`,
    top: `${y}px`,
    width: `${width}px`,
    height: `${height}px`,
    opacity: "0",
    pointerEvents: "none",
    fontSize: `${choice.fontSize}px`,
    // The choice looks as the page does, and not as this window.
    colorScheme: choice.isDark ? "dark" : "light",
    color: "CanvasText",
    backgroundColor: "Canvas",
  });
  control.value = choice.value;
  view.append(control);

  const close = () => {
    control.removeEventListener("blur", close);
    const hadKeys = document.activeElement === control;
    control.remove();
    if (hadKeys) onClosed();
  };
  if (choice.type === "color") {
    control.addEventListener("input", () => send({ kind: "choose", value: control.value, isFinal: false }));
  }
  control.addEventListener("change", () => {
    send({ kind: "choose", value: control.value, isFinal: true });
    if (choice.type !== "color") close();
  });
  control.addEventListener("blur", close);
  // The menu has closed without a choice; whatever is pressed now is meant for the page.
  control.addEventListener("keydown", close);
  control.focus({ preventScroll: true });
  try {
    control.showPicker();
  } catch {
    close(); // Nobody has just worked in this window.
  }
}

function createMenu(options: readonly ViewOption[]): HTMLSelectElement {
  const menu = document.createElement("select");
  let group: HTMLOptGroupElement | undefined;
  for (const { value, label, group: name, isDisabled } of options) {
    if (name !== (group?.label ?? "")) {
      group = name ? document.createElement("optgroup") : undefined;
      if (group) {
        group.label = name;
        menu.append(group);
      }
    }
    const option = new Option(label, value);
    option.disabled = isDisabled;
    (group ?? menu).append(option);
  }
  return menu;
}

function createPicker({ type, min, max, step }: Exclude<ViewChoice, { type: "list" }>): HTMLInputElement {
  const picker = document.createElement("input");
  picker.type = type;
  for (const [name, value] of Object.entries({ min, max, step })) if (value) picker.setAttribute(name, value);
  return picker;
}
