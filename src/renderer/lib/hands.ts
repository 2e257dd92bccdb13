/**
 * Keys and pointer stay where the last key or press was, and only the person's next press moves them. Whatever leads
 * somewhere, appears or vanishes by itself asks here what the hands do.
 */
import { isEditable } from "./focusable";

/** Whoever is in the middle of a sentence seldom rests longer between two keys. */
export const PAUSE_MS = 1_000;
/** What is there for a shorter time has not been noticed. */
export const NOTICING_MS = 400;

const modifierKeys = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta", "CapsLock", "NumLock", "Fn"]);
const TERMINAL = "[data-terminal-id]";
/** Each plain key that is pressed there belongs to a program. */
const OF_PROGRAM = `${TERMINAL}, [data-web-view]`;
/** Marks the field in which words wait for the place that was asked for (`write-ahead.ts`): they are no step away from it. */
export const WRITES_AHEAD = "data-writes-ahead";
const ofWriting = /^([acvxyz]|Arrow.*|Home|End|Backspace|Delete)$/i;

/** Where somebody was when they asked for something. Whoever leads there later has to show it. */
export interface NotedPlace {
  readonly acts: number;
}

let acts = 0;
let lastTarget: Element | null = null;
let [begunAt, lastKeyAt, lastActAt] = [-Infinity, -Infinity, -Infinity];
let isComposing = false;
/** The last key was to do something, not to write. */
let wasCommand = false;
let wasEnter = false;

const isAhead = (target: EventTarget | null) => target instanceof Element && target.hasAttribute(WRITES_AHEAD);

/** Also a second press on the same control, by whoever is impatient, is no step away from it. */
function noteAct({ target }: Event): void {
  const place = target instanceof Element ? (target.closest("button, a, [role], [tabindex]") ?? target) : null;
  if (place !== lastTarget || isEditable(place)) acts++;
  lastTarget = place;
}

function onKey(event: KeyboardEvent): void {
  const { key, timeStamp, target, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
  if (modifierKeys.has(key)) return;
  const isIn = (places: string) => target instanceof Element && target.closest(places) !== null;
  const isChord = metaKey || (ctrlKey && shiftKey) || ((ctrlKey || altKey) && !isIn(TERMINAL));
  if (!repeat && !(isAhead(target) && (!isChord || ofWriting.test(key)))) noteAct(event);
  const leadsOn = !event.isComposing && /^(Enter|Escape|Tab|F\d+)$/.test(key) && !isIn(OF_PROGRAM);
  const hasPaused = timeStamp - lastKeyAt > PAUSE_MS && !isComposing;
  // Escape leaves what was written.
  if (hasPaused || wasCommand || (key === "Escape" && leadsOn)) begunAt = timeStamp;
  // Whoever looks through choices has not begun the key that takes one.
  wasCommand = isChord || leadsOn || (key.startsWith("Arrow") && !isEditable(target));
  wasEnter = key === "Enter" && !event.isComposing;
  lastActAt = lastKeyAt = timeStamp;
}

/** Dictation, palettes of signs and handwriting write without a key. */
function onInput({ target, timeStamp }: Event): void {
  const ofKeyMs = 100;
  if (isComposing || !isEditable(target) || timeStamp - lastKeyAt < ofKeyMs) return;
  if (!isAhead(target)) acts++;
  if (timeStamp - lastKeyAt > PAUSE_MS || wasCommand) begunAt = timeStamp;
  lastActAt = lastKeyAt = timeStamp;
  wasCommand = false;
}

function onCompose({ type, timeStamp }: Event): void {
  isComposing = type !== "compositionend";
  lastActAt = lastKeyAt = timeStamp;
}

/** What has gone takes its composition along, at times without a word. */
function onLeave({ timeStamp }: Event): void {
  if (isComposing) [isComposing, lastKeyAt] = [false, timeStamp];
}

/** Whoever uses another program has put the keys down. A page in a frame keeps its events: only this is heard of them. */
function onWindowLeft({ target }: Event): void {
  if (target !== window) return;
  lastKeyAt = -Infinity;
  if (document.activeElement instanceof HTMLIFrameElement) acts++;
}

function onPress(event: Event): void {
  noteAct(event);
  lastActAt = event.timeStamp;
  lastKeyAt = -Infinity;
}

/** To be called before anything else listens in the window. */
export function followHands(page: Window = window): void {
  page.addEventListener("keydown", onKey, true);
  page.addEventListener("pointerdown", onPress, true);
  for (const name of ["compositionstart", "compositionupdate", "compositionend"] as const)
    page.addEventListener(name, onCompose, true);
  page.addEventListener("input", onInput, true);
  page.addEventListener("focusout", onLeave, true);
  page.addEventListener("blur", onWindowLeft);
}

/** For the moment of the press, before anything is waited for. */
export const notePlace = (): NotedPlace => ({ acts });

/** For a call from outside this window, or one that has waited for something: whoever types here does not mean it now. */
export const noteArrival = (): NotedPlace => (isTyping() ? elsewhere : notePlace());

/** Nobody is there. */
export const elsewhere: NotedPlace = { acts: -1 };

/** Whether they have neither typed nor pressed anything since, and can be led on. */
export const isStillAt = (place: NotedPlace): boolean =>
  place.acts === acts && (!isComposing || isAhead(document.activeElement));

/** Whether somebody is in the middle of a word or a sentence. */
export const isTyping = (): boolean => isComposing || performance.now() - lastKeyAt < PAUSE_MS;

/** Whether more of the sentence is to come. Enter may have ended it, also where that only writes. */
export const isInSentence = (): boolean => isTyping() && hasWritten();

/** Whether they have written with their last key, and not pressed anything since. */
export const hasWritten = (): boolean => lastKeyAt > -Infinity && !wasCommand && !wasEnter;

/** Whether the place in which they write may have been left with the last key. */
export const isLeftByKey = (): boolean => wasCommand;

/** For who has just taken a key as a command: the next one begins anew. */
export const noteCommand = (): void => void (wasCommand = true);

/** Whether the keys that are pressed now were begun by somebody who had noticed what is there since then. */
export const isAnswerTo = (shownAt: number): boolean => begunAt >= shownAt + NOTICING_MS;

/** When the keys were begun that are pressed now. Without any it is now. */
export const writingSince = (): number => (isTyping() ? Math.min(begunAt, performance.now()) : performance.now());

/** An input method loses the word on which it works when its field goes. Resolves at once when there is none. */
export async function wordIsWritten(): Promise<void> {
  while (isComposing) {
    await new Promise((resolve) => {
      for (const name of ["compositionend", "focusout"]) window.addEventListener(name, resolve, { once: true });
    });
    // The field takes the word first.
    await new Promise((resolve) => setTimeout(resolve));
  }
}

/** Whoever has left a sentence alone for so long looks at the window before they go on with it. */
const AWAY_MS = 5 * 60_000;
const LOOK_AGAIN_MS = 1_000;

/** The field in which they are has words in it. What is written in a frame or for a program nobody knows here. */
function hasBegunText(): boolean {
  const place = document.activeElement;
  if (!place || place instanceof HTMLIFrameElement || place.closest(OF_PROGRAM)) return place !== null;
  return isEditable(place) && Boolean((place as HTMLInputElement).value ?? place.textContent);
}

/**
 * For what opens by itself and takes the keys: calls back once nobody has typed or pressed anything for so long, and
 * nobody is in the middle of a sentence. The returned function gives that up.
 */
export function whenHandsRest(ms: number, then: () => void): () => void {
  let timer: number | undefined;
  function look(): void {
    const leftMs = (hasBegunText() ? AWAY_MS : ms) - (performance.now() - lastActAt);
    if (leftMs <= 0 && !isComposing) return then();
    timer = window.setTimeout(look, Math.min(Math.max(leftMs, 0) + 1, LOOK_AGAIN_MS));
  }
  look();
  return () => clearTimeout(timer);
}
