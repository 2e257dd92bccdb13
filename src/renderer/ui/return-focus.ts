import { uncover } from "./behind-dialogs";
import { firstFocusableOf, isVisible } from "../lib/focusable";
import { isHoldingKeys, isWrittenIn, holdKeys } from "../lib/keys-without-place";

/** A list can hear of a deletion only after the question has gone. */
const LATE_NEWS_MS = 2_000;
/** Whoever changes the page gives the focus to the right place at once, if they know one. */
const SETTLED_MS = 100;

/**
 * Where an element stands, from the inside out, within the part of the window that it belongs to. Lists move, so a place
 * is known by what stands before it.
 */
type Places = readonly { parent: Element; before: readonly Element[] }[];

const partsOfTheWindow = "main, nav, aside, section[aria-live], [role=dialog], [role=alertdialog], [data-work-surface]";

function placesOf(element: Element | null): Places {
  const places: { parent: Element; before: Element[] }[] = [];
  while (element && !element.matches(partsOfTheWindow)) {
    const parent: Element | null = element.parentElement;
    if (!parent || parent.matches("#root, body")) break;
    const siblings = [...parent.children];
    places.push({ parent, before: siblings.slice(0, siblings.indexOf(element)) });
    element = parent;
  }
  return places;
}

/** The focus comes to what stands there now, unless somebody has given it to something better. */
function focusSuccessor(places: Places): boolean {
  for (const { parent, before } of places) {
    if (!parent.isConnected) continue;
    if (!document.activeElement?.contains(parent)) return true;
    const last = before.findLast((each) => each.parentElement === parent);
    const successor = last ? (last.nextElementSibling ?? last) : parent.firstElementChild;
    const next = (successor && firstFocusableOf(successor)) ?? firstFocusableOf(parent);
    if (!next) continue;
    next.focus();
    return true;
  }
  return false;
}

const openDialogs = () => [...document.querySelectorAll<HTMLElement>("[data-dialog-size][data-state=open]")];

interface RememberedFocus {
  /** To the same element or, when that has gone with what was deleted, to what stands in its place now. */
  giveBack(): void;
  /**
   * For the last moment in which the dialog is there. Were the focus nowhere in between, a screen reader would begin with
   * the title of the whole page.
   */
  passOn(leaving: Element | null): void;
}

export function rememberFocus(): RememberedFocus {
  const opener = document.activeElement as HTMLElement | null;
  const places = placesOf(opener);
  function passOn(leaving: Element | null): void {
    const open = openDialogs();
    const above = open.findLast((each) => each !== leaving);
    if (!opener?.isConnected || opener === document.body || above?.contains(opener) === false) return;
    uncover(opener);
    if (!open.some((each) => each === leaving)) return opener.focus();
    // Taken away while it is open, it would fetch the focus back until it is out of the page.
    queueMicrotask(() => document.activeElement === document.body && opener.focus());
  }
  function giveBack(): void {
    if (!opener?.isConnected) return void focusSuccessor(places);
    opener.focus();
    const watch = new MutationObserver(() => {
      if (opener.isConnected) return;
      watch.disconnect();
      focusSuccessor(places);
    });
    watch.observe(document.body, { childList: true, subtree: true });
    setTimeout(() => watch.disconnect(), LATE_NEWS_MS);
  }
  return { giveBack, passOn };
}

/** Where one of these stays, a field has only been drawn anew, and its keys go on in the next one. */
function holdersOf(field: Element): Element[] {
  const holders: Element[] = [];
  for (let each = field.parentElement; each && holders.length < 3; each = each.parentElement) holders.push(each);
  return holders;
}

/**
 * The browser lets the focus go when its element is removed, hidden or disabled: a todo that is ticked off, a button
 * whose work begins. Who has only the keys would start again at the top of the window, without a word. So it goes on at
 * what stands there now, and `otherwise` where the whole part has gone. A pointer goes on where it is. A sentence does not
 * go on in another place: that gets the keys after a pause.
 */
export function keepFocusInPage(otherwise: () => void): () => void {
  let isPointer = false;
  let settled: ReturnType<typeof setTimeout> | undefined;
  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  window.addEventListener("pointerdown", () => (isPointer = true), options);
  window.addEventListener("keydown", () => (isPointer = false), options);
  // What has the focus now can go as soon as that: its successor is another one.
  window.addEventListener("focusin", () => clearTimeout(settled), options);
  window.addEventListener(
    "focusout",
    ({ target, relatedTarget }) => {
      if (relatedTarget) return;
      const lost = target as HTMLElement;
      const places = placesOf(lost);
      const isStillThere = () => lost.isConnected && isVisible(lost) && !lost.matches(":disabled");
      function goOn(): void {
        if (focusSuccessor(places)) return;
        // What lies behind a dialog takes no focus.
        const dialog = openDialogs().at(-1);
        if (dialog) dialog.focus();
        else otherwise();
      }
      if (isWrittenIn(lost)) {
        const holders = holdersOf(lost);
        // What comes in its place may have taken the focus by then.
        return queueMicrotask(() => {
          const isExchanged = holders.find(({ isConnected }) => isConnected)?.contains(document.activeElement);
          if (!isStillThere() && !isExchanged && !isHoldingKeys()) holdKeys(goOn);
        });
      }
      if (isPointer) return;
      settled = setTimeout(() => {
        if (isStillThere() || document.activeElement !== document.body || end.signal.aborted) return;
        if (!isHoldingKeys()) goOn();
      }, SETTLED_MS);
    },
    options,
  );
  return () => end.abort();
}
