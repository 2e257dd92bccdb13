import type { FieldKind, Written } from "@riziro/shared/page-visitor";
import { elementsUnder } from "./elements";

const pressed = new Set(["checkbox", "radio", "button", "submit", "reset", "image", "file"]);

export const isTextField = (element: Element): element is HTMLInputElement | HTMLTextAreaElement =>
  element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && !pressed.has(element.type));

export const isEditable = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement && element.isContentEditable;

/** Many code editors draw their text by themselves. What takes the keys is then an unseen field beside it. */
function isBesideDrawing(element: Element): boolean {
  if ("editContext" in element && element.editContext) return true;
  if (!(element instanceof HTMLTextAreaElement)) return false;
  const isNarrow = ({ clientWidth, clientHeight }: Element) => clientWidth < 5 || clientHeight < 5;
  const around = element.parentElement;
  const isCut = around && getComputedStyle(around).overflowX !== "visible" && isNarrow(around);
  return isCut || isNarrow(element) || getComputedStyle(element).opacity === "0";
}

function drawnText(element: Element): string {
  let around = element.parentElement;
  while (around?.parentElement && !around.innerText.trim() && around.clientHeight < 20) around = around.parentElement;
  return around?.innerText ?? "";
}

/** It has a value that somebody writes or chooses. */
export const isField = (element: Element): boolean =>
  isTextField(element) || element instanceof HTMLSelectElement || isEditable(element) || isBesideDrawing(element);

/** Of fields in which the browser lets people choose, how their value is written. */
const chosenForms: Readonly<Record<string, string>> = {
  date: "2026-05-01",
  month: "2026-05",
  week: "2026-W18",
  time: "08:30",
  "datetime-local": "2026-05-01T08:30",
  color: "#ff8800",
  range: "30",
};

/** How the value of such a field is written. */
export const formOf = (element: Element): string | undefined =>
  element instanceof HTMLInputElement ? chosenForms[element.type] : undefined;

export function fieldKind(element: Element): FieldKind {
  if (element.matches(":disabled")) return "none";
  if (element instanceof HTMLSelectElement) return "choice";
  if (isTextField(element) && formOf(element)) return element.readOnly ? "none" : "choice";
  if (isBesideDrawing(element)) return "drawing";
  if (isTextField(element)) return element.readOnly ? "none" : "text";
  if (element.role === "slider") return element.ariaValueNow && element.ariaDisabled !== "true" ? "slider" : "none";
  return isEditable(element) ? "text" : "none";
}

export function focus(element: Element): boolean {
  element.scrollIntoView({ block: "center", inline: "nearest", behavior: "instant" });
  if (element instanceof HTMLElement) element.focus({ preventScroll: true });
  return isFocused(element);
}

export const isFocused = (element: Element): boolean =>
  (element.getRootNode() as Document | ShadowRoot).activeElement === element;

export function valueOf(element: Element): string {
  if (isTextField(element) || element instanceof HTMLSelectElement) return element.value;
  return isEditable(element) ? element.innerText : "";
}

export function holdsText(element: Element, text: string): boolean {
  // Fields put numbers in groups.
  const plain = (from: string) => from.replaceAll(/[\s,()/]|(?<=[\p{L}\p{N})\s])-/gu, "");
  if (!isBesideDrawing(element)) return plain(valueOf(element)) === plain(text);
  // Of a long text only the end is drawn, where the cursor is.
  return plain(drawnText(element)).includes(plain(text.trimEnd().split("\n").at(-1)!));
}

/** The browser knows which fields somebody has changed; of what is still being written it says nothing yet. */
export function holdsEdits(): boolean {
  return [...elementsUnder(document)].some((element) => {
    if (isEditable(element)) return element.innerText.trim() !== "";
    const isTouched = element.matches(":user-valid, :user-invalid") || (isTextField(element) && isFocused(element));
    return isTouched && valueOf(element) !== "";
  });
}

/** As if somebody had typed it: frameworks watch for the events and for the field's own setter. */
export function write(element: Element | undefined, text: string): Written {
  if (!element) return { ok: false, error: "目标元素已失效" };
  if (element instanceof HTMLSelectElement) {
    const option = optionNamed(element, text);
    if (!option) return { ok: false, error: `没有这个选项。可选：${optionsOf(element)}` };
    element.value = option.value;
  } else if (isTextField(element)) {
    const kind = element instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement;
    const { set } = Object.getOwnPropertyDescriptor(kind.prototype, "value")!;
    const before = element.value;
    set!.call(element, text);
    const form = formOf(element);
    if (form && text && !element.value) {
      set!.call(element, before);
      return { ok: false, error: `这个字段不接受这样的内容，请写成 ${form} 的形式。` };
    }
  } else if (isEditable(element)) element.textContent = text;
  else return { ok: false, error: "目标不是可编辑字段" };
  element.dispatchEvent(
    new InputEvent("input", { bubbles: true, composed: true, inputType: "insertText", data: text }),
  );
  element.dispatchEvent(new Event("change", { bubbles: true }));
  return { ok: true };
}

function optionNamed({ options }: HTMLSelectElement, text: string): HTMLOptionElement | undefined {
  const wanted = text.trim();
  return [...options].find(({ label, value }) => label.trim() === wanted || value === wanted);
}

const optionsOf = ({ options }: HTMLSelectElement): string =>
  [...options]
    .slice(0, 50)
    .map(({ label }) => `「${label.trim()}」`)
    .join("、");

const marks = /(?:^|[\s_-])(active|selected|checked|current|chosen|disabled)(?![a-z])/i;

/** Many pages only style what is chosen or cannot be used. */
export const markOf = (element: Element): string =>
  marks.exec(element.getAttribute("class") ?? "")?.[1]!.toLowerCase() ?? "";

/** What a click may change although no text shows it. */
export function stateOf(element: Element): string {
  const field = element as Partial<HTMLInputElement & HTMLDetailsElement>;
  const attributes = [...element.attributes].filter(({ name }) => /^(aria-|data-state$|hidden$)/.test(name));
  return JSON.stringify([
    field.checked,
    field.value,
    field.open,
    field.disabled,
    ...attributes.map(({ name, value }) => `${name}=${value}`),
  ]);
}
