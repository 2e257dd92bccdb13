import { expect, onTestFinished, test, vi } from "vitest";
import { createScrollController } from "./scroll-controller";

vi.mock("./scroll-position", () => ({ captureScrollPosition: () => ({ top: 0 }), resolveScrollTop: () => 0 }));
vi.mock("./reading-line", () => ({ findReadingLine: () => [] }));

test("following outlasts what goes just before more comes, and ends when the reader turns back", () => {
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

  Object.assign(viewport, { scrollHeight: 1470, scrollTop: 970 });
  controller.resized(true);
  viewport.scrollHeight = 1600;
  controller.scrolled();
  expect(controller.following).toBe(true);

  // Many steps of a running turn fold into one line, and the next step comes in the same frame.
  controller.resized(false);
  Object.assign(viewport, { scrollHeight: 900, scrollTop: 340 });
  controller.scrolled();
  expect(controller.following).toBe(true);

  controller.resized(false);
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
