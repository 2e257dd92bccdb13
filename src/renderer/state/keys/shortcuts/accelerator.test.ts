/*
 * Checks that written shortcuts and key presses meet as they should: each text is parsed, and the
 * result is compared with a press built from a list of key names.
 */
import { expect, test } from "vitest";
import { matchesShortcut, parseAccelerator } from "./accelerator";

/** The keys that are held, and last the pressed one as the keyboard names it. */
function press(text: string) {
  const held = text.split(" ");
  // A space also divides the names, so the space bar leaves an empty last piece: "Alt  " gives
  // "Alt", "" and "", and the popped "" becomes " ".
  const key = held.pop() || " ";
  const [metaKey, ctrlKey, shiftKey, altKey] = ["Meta", "Control", "Shift", "Alt"].map((name) => held.includes(name));
  return { key, metaKey: metaKey!, ctrlKey: ctrlKey!, shiftKey: shiftKey!, altKey: altKey! };
}

// The last name is the pressed key, so "Shift Alt Alt" presses Alt while both are held. The final
// row uses names that plain objects inherit, which must not be found in the lookup tables.
test.each([
  ["Ctrl+N", "Control n", true],
  ["Ctrl+N", "Control Shift N", false],
  ["Ctrl+N", "Meta n", false],
  ["Ctrl+Shift+F", "Control Shift F", true],
  ["CmdOrCtrl+B", "Control b", true],
  ["Ctrl+=", "Control =", true],
  ["Ctrl+=", "Control Shift +", true],
  ["Ctrl+=", "Control Add", true],
  ["Ctrl+-", "Control Subtract", true],
  ["Ctrl+Shift+=", "Control =", false],
  ["Esc", "Escape", true],
  ["Alt+Space", "Alt  ", true],
  ["Ctrl+\\", "Control \\", true],
  ["Ctrl+,", "Control ,", true],
  ["F2", "F2", true],
  ["Shift+Alt", "Shift Alt Alt", true],
  ["Shift+Alt", "Shift Alt x", false],
  ["Ctrl+toString", "Control constructor", false],
])("%s and a press of %s: %s", (accelerator, pressed, isMatch) => {
  expect(matchesShortcut(press(pressed), parseAccelerator(accelerator, false))).toBe(isMatch);
});

test("one accelerator serves both kinds of system", () => {
  expect(matchesShortcut(press("Meta b"), parseAccelerator("CommandOrControl+B", true))).toBe(true);
  expect(matchesShortcut(press("Control b"), parseAccelerator("CommandOrControl+B", true))).toBe(false);
});
