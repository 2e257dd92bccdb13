/*
 * Drives the life of a browser with a fake `start`, so that a test decides when a browser ends and
 * whether in order. `setUp` keeps the resolver of each `ended` promise, and both `exit` and the
 * fake `end` settle the newest one.
 */
import { expect, test, vi } from "vitest";
import { createBrowserLife } from "./browser-life";
import type { Browser } from "./browser-process";

function setUp() {
  const exits: ((inOrder: boolean) => void)[] = [];
  const ports = {
    start: vi.fn(async () => {
      const ended = new Promise<boolean>((resolve) => exits.push(resolve));
      return { ended, end: async () => exits.at(-1)!(true) } as Browser;
    }),
    onCrashed: vi.fn(),
    onGone: vi.fn(),
  };
  const exit = async (inOrder: boolean) => {
    exits.at(-1)!(inOrder);
    // The life forgets its browser in a promise callback; a full turn of the event loop lets that
    // run first.
    await new Promise(setImmediate);
  };
  return { ports, exit, life: createBrowserLife(ports) };
}

test("one browser serves everybody until it ends", async () => {
  const { ports, exit, life } = setUp();
  const [first, second] = await Promise.all([life.current(), life.current()]);
  expect(first).toBe(second);
  await exit(true);
  expect(ports.onGone).toHaveBeenCalledOnce();
  expect(await life.current()).not.toBe(first);
  await life.end();
  // Still the one call from the exit above: an end that was asked for reports nothing.
  expect(ports.onGone).toHaveBeenCalledOnce();
  await expect(life.current()).rejects.toThrow();
});

test("a browser that crashes again and again is given up", async () => {
  const { ports, exit, life } = setUp();
  // Crashes one to three stay within the limit; the fourth exceeds it and counts as gone.
  for (let crash = 0; crash < 4; crash++) {
    await life.current();
    await exit(false);
  }
  expect(ports.onCrashed).toHaveBeenCalledTimes(3);
  expect(ports.onGone).toHaveBeenCalledOnce();
});

test("a start that failed is tried again", async () => {
  const { ports, life } = setUp();
  ports.start.mockRejectedValueOnce(new Error("busy"));
  await expect(life.current()).rejects.toThrow("busy");
  await life.current();
});
