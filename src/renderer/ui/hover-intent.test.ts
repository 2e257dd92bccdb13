/*
 * Plays sequences of pointer and touch steps against `createHoverIntent` under fake timers, and
 * checks whether the panel is shown at the end. Numbers advance the clock, and functions act on
 * the hover object. The callback gets null when the panel goes, and `isShown` follows its last
 * call.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createHoverIntent, type HoverIntent } from "./hover-intent";

afterEach(() => void vi.useRealTimers());

const at = (clientX: number, buttons = 0) => ({ clientX, clientY: 0, buttons });
const anchor = () => undefined;
/** A number is a pause. */
type Step = number | ((hover: HoverIntent) => unknown);
const enter: Step = (hover) => hover.enter(anchor, at(0));
const leave: Step = (hover) => hover.leave();
const dismiss: Step = (hover) => hover.dismiss();
const touch: Step = (hover) => hover.touchStart(anchor, at(0));

// The delay is 600 ms. A move of 12 px at 400 does not restart it, so 200 more open the panel; 13
// px does, and 599 is one short of a new wait. After leaving, the panel is still there at 200 ms
// and gone at 240.
test.each<[string, Step[], boolean]>([
  ["a pointer that trembles rests", [enter, 400, (hover) => hover.move(anchor, at(12)), 200], true],
  ["one that travels does not", [enter, 400, (hover) => hover.move(anchor, at(13)), 599], false],
  ["nor one that drags", [(hover) => hover.enter(anchor, at(0, 1)), 600], false],
  ["nor one that has passed by", [enter, 300, leave, 600], false],
  ["dismissed, it stays away", [enter, 600, dismiss, 100, (hover) => hover.move(anchor, at(50)), 600], false],
  ["until the pointer comes anew", [enter, 600, dismiss, 100, leave, enter, 600], true],
  ["it stays for a pointer on the panel", [enter, 600, leave, 200, (hover) => hover.enterPanel(), 900], true],
  ["and goes after one that has left", [enter, 600, leave, 240], false],
  ["a long press opens it", [touch, 600, (hover) => expect(hover.touchEnd()).toBe(true), 900], true],
  ["a tap does not", [touch, 100, (hover) => expect(hover.touchEnd()).toBe(false), 900], false],
  ["a finger that slides closes it", [touch, 600, (hover) => hover.touchMove(at(20))], false],
])("%s", (_, steps, expected) => {
  // The fake clock has to be in place before any step starts a timer.
  vi.useFakeTimers();
  let isShown = false;
  const hover = createHoverIntent(600, (panel) => (isShown = panel !== null));
  for (const step of steps) {
    if (typeof step === "number") vi.advanceTimersByTime(step);
    else step(hover);
  }
  expect(isShown).toBe(expected);
});
