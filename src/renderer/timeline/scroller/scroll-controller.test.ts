/*
 * Drives the controller with plain objects that carry just the numbers it reads, so each step is
 * arithmetic on `scrollTop`, `scrollHeight` and `clientHeight`. Changing those numbers plays the
 * browser or the reader; calling `resized` or `scrolled` then tells the controller, and the order
 * of the two is what is being tested.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createScrollController } from "./scroll-controller";

// Captured and resolved tops are both 0, so the drift is 0 and `keepHeld` moves nothing.
vi.mock("./scroll-position", () => ({ captureScrollPosition: () => ({ top: 0 }), resolveScrollTop: () => 0 }));
// Without a line to return to, `keepLine` falls back to `keepHeld`.
vi.mock("./reading-line", () => ({ findReadingLine: () => [], scrollTopOfLine: () => undefined }));

test("following outlasts what goes just before more comes, and ends when the reader turns back", () => {
  // The id 1 counts as a running movement, yet no step of it runs: the view moves only where the
  // test moves it.
  vi.stubGlobal("requestAnimationFrame", () => 1).stubGlobal("cancelAnimationFrame", () => {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const viewport = { scrollTop: 0, scrollHeight: 1500, clientHeight: 500 };
  const controller = createScrollController({
    viewport: viewport as HTMLElement,
    prefersReducedMotion: () => false,
    endsWithNewest: () => true,
    changed() {},
  });
  controller.resized(false);

  // The end is now 970. `resized` must note that place, or `scrolled` would compare 970 with the
  // old 1000 and see a reader turning back.
  Object.assign(viewport, { scrollHeight: 1470, scrollTop: 970 });
  controller.resized(true);
  viewport.scrollHeight = 1600;
  controller.scrolled();
  expect(controller.following).toBe(true);

  // Many steps of a running turn fold into one line, and the next step comes in the same frame.
  controller.resized(false);
  // The end drops from 1100 to 400, so the view had to move.
  Object.assign(viewport, { scrollHeight: 900, scrollTop: 340 });
  controller.scrolled();
  expect(controller.following).toBe(true);

  controller.resized(false);
  // The end is still 400, so 100 upwards can only be the reader.
  viewport.scrollTop = 300;
  controller.scrolled();
  expect(controller.following).toBe(false);
});

test("nobody is led back to the end of a conversation that is seen whole", () => {
  vi.stubGlobal("requestAnimationFrame", () => 1).stubGlobal("cancelAnimationFrame", () => {});
  onTestFinished(() => void vi.unstubAllGlobals());
  const viewport = { scrollTop: 0, scrollHeight: 500, clientHeight: 500 };
  const controller = createScrollController({
    viewport: viewport as HTMLElement,
    prefersReducedMotion: () => false,
    endsWithNewest: () => true,
    changed() {},
  });
  controller.resized(false);
  controller.navigate(120);
  expect(controller.following).toBe(true);
});

test("what opens a file beside the conversation stays under the hand that has pressed it", () => {
  const viewport = { scrollTop: 1000, scrollHeight: 1500, clientHeight: 500, clientWidth: 700 };
  const link = {
    isConnected: true,
    place: 1200,
    getBoundingClientRect: () => ({ top: link.place - viewport.scrollTop }),
  };
  const controller = createScrollController({
    viewport: viewport as HTMLElement,
    prefersReducedMotion: () => true,
    endsWithNewest: () => true,
    changed() {},
  });
  controller.resized(false);
  // The link stands 200 below the top edge here: 1200 - 1000.
  controller.pressed(link as unknown as Element);
  // With less room each line takes two.
  Object.assign(viewport, { scrollHeight: 3000, clientWidth: 400 });
  // It would now stand at 1400, so the view moves by 1200 to 2200. That is 300 short of the end at
  // 2500, which ends following.
  link.place = 2400;
  controller.resized(false);
  expect([viewport.scrollTop, controller.following]).toEqual([2200, false]);
});
