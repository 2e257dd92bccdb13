/*
 * Checks what a press yields during recording: finished keys, or a partial state that waits for
 * more.
 */
import { expect, test } from "vitest";
import { recordedKeys } from "./recorded-keys";

const press = (key: string, held = "") => ({
  key,
  metaKey: held.includes("Meta"),
  ctrlKey: held.includes("Control"),
  shiftKey: held.includes("Shift"),
  altKey: held.includes("Alt"),
});

// A letter with no modifier or with Shift alone gives no keys and stays partial. Modifiers alone
// are shown but stay partial too, as in "Shift+Alt". Meta is not counted without a Mac, so `k`
// with it is like a bare letter.
test.each([
  ["F5", "", "F5", false],
  ["Delete", "", "Delete", false],
  ["k", "", "", true],
  ["K", "Shift", "", true],
  ["Tab", "Shift", "", true],
  ["F2", "Shift", "Shift+F2", false],
  ["K", "Control Shift", "Ctrl+Shift+K", false],
  ["k", "Meta", "", true],
  [" ", "Alt", "Alt+Space", false],
  ["+", "Control", "Ctrl+Plus", false],
  ["ArrowUp", "Control", "Ctrl+Up", false],
  ["Alt", "Shift Alt", "Shift+Alt", true],
])("pressing %s with %s held gives %s", (key, held, keys, isPartial) => {
  expect(recordedKeys(press(key, held), false)).toEqual({ keys, isPartial });
});

test("only a Mac has the key Cmd", () => {
  expect(recordedKeys(press("k", "Meta"), true).keys).toBe("Cmd+K");
});
