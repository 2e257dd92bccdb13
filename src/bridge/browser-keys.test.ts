/*
 * Runs isBrowserKey over a table of key, modifiers, platform and expected answer. Each row names
 * only the modifiers held down, and none supplies the rest as false.
 */
import { expect, test } from "vitest";
import { isBrowserKey } from "./browser-keys";

const none = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false };

// With Shift held the key arrives as a capital, so "N" also checks that case is ignored. Control
// with N differs by platform: claimed on win32, left alone on darwin.
test.each([
  ["F1", {}, "linux", true],
  ["p", { ctrlKey: true }, "win32", true],
  ["N", { ctrlKey: true, shiftKey: true }, "win32", true],
  ["ArrowLeft", { altKey: true }, "linux", true],
  ["w", { metaKey: true }, "darwin", true],
  [",", { metaKey: true }, "darwin", true],
  ["F5", {}, "linux", false],
  ["r", { ctrlKey: true }, "win32", false],
  ["r", { metaKey: true }, "darwin", false],
  // What people need for writing stays with the page.
  ["c", { ctrlKey: true }, "linux", false],
  ["n", { ctrlKey: true }, "darwin", false],
  ["ArrowLeft", { altKey: true }, "darwin", false],
  ["n", { ctrlKey: true, altKey: true }, "win32", false],
  ["n", {}, "linux", false],
  ["ArrowLeft", {}, "linux", false],
])("%s with %j on %s: %j", (key, modifiers, platform, expected) => {
  expect(isBrowserKey({ ...none, ...modifiers, key }, platform)).toBe(expected);
});
