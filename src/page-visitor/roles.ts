/** What an element is, and how it calls itself. */
import { isEditable, isField } from "./fields";

const byTag: Readonly<Record<string, string>> = {
  button: "button",
  summary: "button",
  select: "combobox",
  textarea: "textbox",
  video: "video",
  audio: "audio",
  h1: "heading",
  h2: "heading",
  h3: "heading",
  h4: "heading",
  h5: "heading",
  h6: "heading",
  img: "image",
  iframe: "iframe",
  frame: "iframe",
  dialog: "dialog",
  tr: "row",
  td: "cell",
  th: "cell",
};
/**
 * Types that are missing here, such as `email`, become text boxes, or comboboxes when a `list`
 * belongs to them. `givenName` also looks here, to learn for which inputs the value serves as a
 * name.
 */
const byInputType: Readonly<Record<string, string>> = {
  checkbox: "checkbox",
  radio: "radio",
  range: "slider",
  number: "spinbutton",
  search: "searchbox",
  submit: "button",
  button: "button",
  reset: "button",
  image: "button",
  file: "button",
};

const controls = new Set(
  "button link textbox searchbox checkbox radio switch combobox listbox option menuitem menuitemcheckbox menuitemradio tab slider spinbutton treeitem video audio".split(
    " ",
  ),
);
/** A person can do something with it. */
export const isControl = (role: string): boolean => controls.has(role);

export function roleOf(element: Element): string {
  // Of several roles only the first counts: `button link` gives `button`.
  const [given = ""] = (element.getAttribute("role") ?? "").trim().split(/\s+/);
  if (given === "img") return "image";
  // A role that names a control wins everywhere, any other only where the element is no field.
  // `none`, `presentation` and `generic` fall through, so a link with the role `none` is still a
  // link.
  if (isControl(given) || (given && !/^(none|presentation|generic)$/.test(given) && !isField(element))) return given;
  if (element instanceof HTMLInputElement) return byInputType[element.type] ?? (element.list ? "combobox" : "textbox");
  if (element.matches("a[href], area[href]")) return "link";
  // With an editable parent it is only a part of the text box; otherwise each paragraph in there
  // would be a box of its own.
  if (isEditable(element) && !(element.parentElement && isEditable(element.parentElement))) return "textbox";
  return byTag[element.localName] ?? "";
}

/** The name that it has besides what stands in it. */
export function givenName(element: Element): string {
  // Ids hold within one shadow tree, so labels are looked up in the root that the element belongs
  // to.
  const root = element.getRootNode() as Document | ShadowRoot;
  const ids = element.getAttribute("aria-labelledby")?.split(/\s+/) ?? [];
  const labels = ids.map((id) => root.getElementById(id)).filter((label) => label && label !== element);
  const names = [
    labels.map((label) => label!.textContent).join(" "),
    element.ariaLabel,
    element.getAttribute("alt"),
    element instanceof HTMLInputElement && byInputType[element.type] === "button" && element.value,
  ];
  // The first that is not blank wins, so labels go before `aria-label`, and that before `alt`.
  // Callers take an empty answer as the cue to use the words inside.
  return names.find((name) => name && name.trim()) || "";
}

/** What only shows while it is empty, or when the pointer rests on it. */
export function hintOf(element: Element): string {
  const names = [
    "placeholder",
    "aria-placeholder",
    "data-placeholder",
    "title",
    "data-tooltip",
    "data-title",
    "name",
    "aria-posinset",
  ];
  return names.map((name) => element.getAttribute(name)).find((hint) => hint?.trim()) ?? "";
}

/**
 * A sign has to start a word or follow a space, `_`, `#` or `-`, and no letter may come after it:
 * `icon-close` gives `close`, while `closed` and `iconClose` give nothing.
 */
const signs =
  /(?:^|[\s_#-])(search|close|clear|plus|minus|add|delete|remove|trash|edit|prev|next|left|right|up|down|menu|more|cart|user|home|share|like|heart|star|filter|calendar|download|upload|settings?|refresh|play|pause|mute|volume|fullscreen|copy|send)(?![a-z])/i;

/** Buttons that are only a sign mostly say in their styles which one. */
export function signOf(element: Element): string {
  // The element comes first, then at most four parts of it, and the earliest match wins: a sign in
  // its own class goes before one in its icon.
  const parts = [element, ...element.querySelectorAll("i, svg, use, span")].slice(0, 5);
  const styles = parts.map((part) => `${part.getAttribute("class") ?? ""} ${part.getAttribute("href") ?? ""}`);
  return signs.exec(styles.join(" "))?.[1]!.toLowerCase() ?? "";
}
