/*
 * Drives the wheel scroller with a clock and a frame queue that the tests move by hand. `turn`
 * sends a wheel event from the innermost paragraph, and `glide` advances the clock and runs the
 * waiting frames, so each spring step is repeatable. The clock, queue and samples are shared by
 * the helpers and set anew before each test; `install` must run before the first turn.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createSmoothWheelScroller, type SmoothWheelOptions, type WheelSample } from ".";

let time: number;
let frames: ((time: number) => void)[];
let samples: WheelSample[];
let remove: () => void;

function scrollable(id: string, range: number): HTMLElement {
  const element = document.getElementById(id)!;
  element.style.overflowY = "auto";
  // Fixed heights make the scroll range exactly `range`, and 100 is tall enough for `findScroller`
  // to accept the element.
  Object.defineProperties(element, { clientHeight: { value: 100 }, scrollHeight: { value: 100 + range } });
  return element;
}
function install(options: SmoothWheelOptions = {}): void {
  remove = createSmoothWheelScroller({
    reducedMotion: () => false,
    now: () => time,
    // `push` answers the new length, which serves as the frame's handle; cancelling ignores it and
    // empties the queue.
    requestFrame: (callback) => frames.push(callback),
    cancelFrame: () => void (frames = []),
    onSample: (sample) => samples.push(sample),
    ...options,
  });
}
function turn(deltaY: number, more: WheelEventInit = {}): WheelEvent {
  const event = new WheelEvent("wheel", { deltaY, bubbles: true, cancelable: true, ...more });
  document.getElementById("text")!.dispatchEvent(event);
  return event;
}
function glide(...lengths: number[]): void {
  for (const length of lengths) {
    time += length;
    // `splice` empties the queue first, so a frame requested during this one waits for the next
    // length.
    for (const frame of frames.splice(0)) frame(time);
  }
}

beforeEach(() => {
  [time, frames, samples] = [1000, [], []];
  document.body.innerHTML = `<div id="outer"><div id="inner"><p id="text"></p></div></div>`;
});
afterEach(() => remove());

test("a notch glides to its goal, and at the end of the inner list the next one moves the outer", () => {
  const [outer, inner] = [scrollable("outer", 500), scrollable("inner", 60)];
  install();
  expect(turn(100).defaultPrevented).toBe(true);
  glide(16);
  expect(inner.scrollTop).toBeGreaterThan(0);
  expect(inner.scrollTop).toBeLessThan(60);
  glide(...Array<number>(60).fill(16));
  expect([inner.scrollTop, frames.length]).toEqual([60, 0]);
  // The inner list stands at 60 of 60, so the search goes on to the outer one. The long pause
  // leaves this step at a plain 100.
  turn(100);
  glide(...Array<number>(60).fill(16));
  expect(outer.scrollTop).toBe(100);
  expect(samples.map(({ gesture, handled, scroller }) => [gesture, handled, scroller])).toEqual([
    ["tick", true, "div#inner"],
    ["tick", true, "div#outer"],
  ]);
});

// 4.5 is not a whole number and reads as smooth, so only `force` takes it over; 3 in line mode is
// a notch.
test.each<[SmoothWheelOptions, number, WheelEventInit, boolean]>([
  [{ enabled: () => false }, 100, {}, false],
  [{ reducedMotion: () => true }, 100, {}, false],
  [{}, 100, { shiftKey: true }, false],
  [{}, 4.5, {}, false],
  [{ force: () => true }, 4.5, {}, true],
  [{}, 3, { deltaMode: 1 }, true],
])("with %j a turn of %d %j is taken over: %s", (options, deltaY, more, handled) => {
  scrollable("inner", 500);
  install(options);
  expect([turn(deltaY, more).defaultPrevented, samples[0]!.handled]).toEqual([handled, handled]);
});

test("a gesture that turns out to be smooth is left to the browser, at its goal", () => {
  const inner = scrollable("inner", 500);
  install();
  turn(100);
  glide(16);
  // 70 after 100 is too uneven for notches, so the glide jumps to its goal of 100 and ends.
  expect(turn(70).defaultPrevented).toBe(false);
  expect([inner.scrollTop, frames.length]).toEqual([100, 0]);
});

test("a key stops it where it is, and the next sample tells how well it was drawn", () => {
  const inner = scrollable("inner", 500);
  install();
  turn(100);
  glide(16, 30, 17);
  const { scrollTop } = inner;
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "PageDown", bubbles: true }));
  glide(16);
  expect(inner.scrollTop).toBe(scrollTop);
  turn(100);
  // 16 + 30 + 17 is 63 ms over three frames, 21 on average, and only the 30 is above 24.
  expect(samples[1]).toMatchObject({ frameMs: 21, slowFrames: 1 });
});
