/*
 * Checks which editing commands macOS keys give, from exact entries to those that Shift derives
 * from a movement.
 */
import { modifierBits } from "@riziro/shared/web-view";
import { expect, test } from "vitest";
import { macCommands } from "./mac-commands";

const { alt, control, meta, shift } = modifierBits;

// Backspace with Shift gives nothing, because Shift extends movements only; KeyC without modifiers
// is just a letter.
test.each([
  ["KeyC", meta, ["copy"]],
  ["KeyZ", meta | shift, ["redo"]],
  ["KeyE", control, ["moveToEndOfParagraph"]],
  ["ArrowLeft", meta | shift, ["moveToBeginningOfLineAndModifySelection"]],
  ["KeyF", control | shift, ["moveForwardAndModifySelection"]],
  ["Backspace", shift, []],
  ["ArrowRight", alt, ["moveWordRight"]],
  ["KeyC", 0, []],
] as const)("on macOS %s with %i means %j", (code, modifiers, meaning) => {
  expect(macCommands(code, modifiers)).toEqual(meaning);
});
