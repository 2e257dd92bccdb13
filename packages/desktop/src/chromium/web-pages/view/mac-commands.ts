/*
 * Finds the editing command that a key with its modifiers means on macOS. The table is asked for
 * the exact combination first, and only then is a selecting command derived from a plain movement.
 */
import { modifierBits } from "@riziro/shared/web-view";

const { alt, control, meta, shift } = modifierBits;

/** On macOS the system says what a key does to a text, and a browser out of sight does not ask it. */
const commands: Readonly<Record<string, Readonly<Record<number, string>>>> = {
  KeyA: { [meta]: "selectAll", [control]: "moveToBeginningOfParagraph" },
  KeyC: { [meta]: "copy" },
  KeyX: { [meta]: "cut" },
  KeyV: { [meta]: "paste", [meta | shift]: "pasteAndMatchStyle" },
  KeyZ: { [meta]: "undo", [meta | shift]: "redo" },
  KeyB: { [control]: "moveBackward" },
  KeyD: { [control]: "deleteForward" },
  KeyE: { [control]: "moveToEndOfParagraph" },
  KeyF: { [control]: "moveForward" },
  KeyH: { [control]: "deleteBackward" },
  KeyK: { [control]: "deleteToEndOfParagraph" },
  KeyN: { [control]: "moveDown" },
  KeyP: { [control]: "moveUp" },
  KeyT: { [control]: "transpose" },
  KeyY: { [control]: "yank" },
  Backspace: { 0: "deleteBackward", [alt]: "deleteWordBackward", [meta]: "deleteToBeginningOfLine" },
  Delete: { 0: "deleteForward", [alt]: "deleteWordForward" },
  ArrowLeft: { 0: "moveLeft", [alt]: "moveWordLeft", [meta]: "moveToBeginningOfLine" },
  ArrowRight: { 0: "moveRight", [alt]: "moveWordRight", [meta]: "moveToEndOfLine" },
  ArrowUp: { 0: "moveUp", [alt]: "moveToBeginningOfParagraph", [meta]: "moveToBeginningOfDocument" },
  ArrowDown: { 0: "moveDown", [alt]: "moveToEndOfParagraph", [meta]: "moveToEndOfDocument" },
};

/**
 * The result is a list of one command or none; an unknown key gives an empty one.
 */
export function macCommands(code: string, modifiers: number): string[] {
  // The whole mask has to match: KeyZ with Meta and Shift finds "redo" here and never reaches the
  // rule below, while KeyC with Alt finds nothing.
  const exact = commands[code]?.[modifiers];
  if (exact) return [exact];
  // ArrowLeft with Meta and Shift has no entry. Without Shift it is "moveToBeginningOfLine", which
  // becomes "moveToBeginningOfLineAndModifySelection".
  const moved = modifiers & shift ? commands[code]?.[modifiers & ~shift] : undefined;
  return moved?.startsWith("move") ? [`${moved}AndModifySelection`] : [];
}
