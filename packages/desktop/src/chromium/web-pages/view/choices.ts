/*
 * Carries choices between a page and its host, in both directions. The script catches presses,
 * clicks and keys on selects, on fields with a picker and on fields with suggestions, and tells a
 * "choice" with the element's area, look and values. `readChoice` turns those words, which can be
 * anything, into a bounded `ViewChoice`. The answer goes back through `choose`, which the script
 * puts on `globalThis`; it acts on the element last remembered in `open`, and does nothing once
 * that has left the document.
 */
import type { ViewChoice } from "@riziro/shared/web-view";
import type { createFramePlaces } from "./frame-places";
import { readNumber, readText } from "./foreign-value";
import type { PageWords } from "./page-words";

/**
 * Together with the text limits below this bounds what a page can hand over: 5,000 options of at
 * most 1,000 + 500 + 500 characters, or 10 million characters.
 */
const mostOptions = 5_000;
/**
 * The same six types stand in the pattern of `hasPicker` in the script. A type added only there
 * would be told by the page and then dropped here.
 */
const pickers = ["date", "time", "datetime-local", "month", "week", "color"] as const;

/**
 * Gives undefined when the type is neither a list nor one of the pickers, and also for a list
 * whose options are no array. Single fields that are missing or of a wrong type don't reject the
 * choice: they become 0, "" or false.
 */
export function readChoice(
  words: PageWords,
  places: ReturnType<typeof createFramePlaces>,
  zoom: number,
): ViewChoice | undefined {
  const { said } = words;
  // Both kinds of choice share this. The font size is scaled first and limited after: 16 at a zoom
  // of 1.5 gives 24, 30 gives 45 and so 40, and a missing size reads as 0 and ends at 8.
  const look = {
    area: places.areaOf(words, zoom),
    fontSize: Math.min(Math.max(readNumber(said["fontSize"]) * zoom, 8), 40),
    isDark: said["isDark"] === true,
  };
  // For a select this is the index of the chosen option as text, "-1" when none is chosen; for a
  // field it is the field's content.
  const value = readText(said["value"], 1_000);
  if (said["type"] === "list" && Array.isArray(said["options"])) {
    // Cut before mapping, so that the options beyond the limit are never read. The place in this
    // array is not the index in the select: the script leaves hidden options out but keeps their
    // numbering. If the first option is hidden, the first entry here has the value "1", and
    // `choose` needs that number back.
    const options = (said["options"] as unknown[]).slice(0, mostOptions).map((option) => {
      // `Object` turns null and undefined into an empty object, so such an entry gives empty texts
      // where taking it apart would otherwise throw.
      const { value, label, group, isDisabled } = Object(option) as Record<string, unknown>;
      return {
        value: readText(value, 1_000),
        label: readText(label, 500),
        group: readText(group, 500),
        isDisabled: isDisabled === true,
      };
    });
    return { type: "list", value, options, ...look };
  }
  // Returns the literal from `pickers`, not the page's own value, so the type is narrowed without
  // a cast.
  const type = pickers.find((picker) => picker === said["type"]);
  if (!type) return undefined;
  const [min, max, step] = ["min", "max", "step"].map((name) => readText(said[name], 50));
  // The three names above always give three texts, hence the assertions. Limits stay as the page
  // wrote them, "" where it set none.
  return { type, value, min: min!, max: max!, step: step!, ...look };
}

/** A browser out of sight shows no menus, calendars and palettes. So the page only tells that it wants one. */
export const choicesScript = `
  let open;
  const isDark = (element) => {
    const { colorScheme } = getComputedStyle(element);
    const known = colorScheme === "normal" ? (document.querySelector("meta[name=color-scheme]")?.content ?? "") : colorScheme;
    return /dark/.test(known) && (!/light/.test(known) || matchMedia("(prefers-color-scheme: dark)").matches);
  };
  const show = (element, choice) => {
    open = element;
    element.focus({ preventScroll: true });
    tell("choice", {
      ...areaOf(element.getBoundingClientRect()),
      fontSize: parseFloat(getComputedStyle(element).fontSize),
      isDark: isDark(element),
      ...choice,
    });
  };
  const showOptions = (select) => {
    const options = [...select.options].flatMap((option, index) => {
      if (option.hidden || getComputedStyle(option).display === "none") return [];
      const group = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement : undefined;
      return { value: String(index), label: option.label, group: group?.label, isDisabled: option.disabled || group?.disabled };
    });
    show(select, { type: "list", value: String(select.selectedIndex), options });
  };
  const showSuggestions = (field) => {
    const typed = field.value.toLowerCase();
    const all = [...field.list.options].map(({ value, label }) => ({ value, label: label || value }));
    const options = all.filter(({ value, label }) => (value + label).toLowerCase().includes(typed));
    if (options.length) show(field, { type: "list", value: field.value, options });
  };
  const pickerOf = ({ type, value, min, max, step }) => ({ type, value, min, max, step });

  const isMenu = (element) => element instanceof HTMLSelectElement && !element.multiple && element.size <= 1;
  const hasPicker = (element) =>
    element instanceof HTMLInputElement && /^(date|time|datetime-local|month|week|color)$/.test(element.type) && !element.readOnly;
  const isAtEnd = (element, event) => {
    const { left, right } = element.getBoundingClientRect();
    const width = parseFloat(getComputedStyle(element).fontSize) * 2;
    return getComputedStyle(element).direction === "rtl" ? event.clientX < left + width : event.clientX > right - width;
  };

  /** After the element's own listeners, and whatever those around it do with the event. */
  const after = (event, work) => {
    const [element] = event.composedPath();
    if (!(element instanceof HTMLElement) || element.disabled || !event.isTrusted) return;
    element.addEventListener(event.type, () => event.defaultPrevented || work(element), { once: true });
  };
  let wasFocused = false;
  addEventListener("mousedown", (event) => {
    if (event.button !== 0) return;
    const [target] = event.composedPath();
    wasFocused = target?.getRootNode?.().activeElement === target;
    if (!isMenu(target)) return;
    after(event, (element) => {
      event.preventDefault();
      showOptions(element);
    });
  }, true);
  addEventListener("click", (event) => {
    after(event, (element) => {
      if (hasPicker(element) && (element.type === "color" || isAtEnd(element, event))) {
        event.preventDefault();
        show(element, pickerOf(element));
      } else if (element.list && (wasFocused || isAtEnd(element, event))) showSuggestions(element);
    });
  }, true);
  addEventListener("keydown", (event) => {
    const opens = event.altKey ? /^Arrow(Up|Down)$/ : /^( |Enter|F4)$/;
    after(event, (element) => {
      if (isMenu(element) && opens.test(event.key)) {
        event.preventDefault();
        showOptions(element);
      } else if (hasPicker(element) && (opens.test(event.key) && event.key !== "Enter")) {
        event.preventDefault();
        show(element, pickerOf(element));
      } else if (element.list && event.key === "ArrowDown") {
        event.preventDefault();
        showSuggestions(element);
      }
    });
  }, true);

  globalThis.choose = ({ value, isFinal }) => {
    if (!open?.isConnected) return;
    const isMenu = open instanceof HTMLSelectElement;
    const before = isMenu ? String(open.selectedIndex) : open.value;
    if (isMenu && value === before) return;
    if (isMenu) open.selectedIndex = Number(value);
    else open.value = value;
    if (value !== before) open.dispatchEvent(new InputEvent("input", { bubbles: true, composed: true }));
    if (isFinal) open.dispatchEvent(new Event("change", { bubbles: true }));
  };
`;
