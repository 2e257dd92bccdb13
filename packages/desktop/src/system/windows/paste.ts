import { setTimeout as delay } from "node:timers/promises";
import { systemFunctions } from "../../processes/windows/library";
import { windowsClipboard } from "./clipboard";

const settledMs = 80;
/** A program reads what it pastes a moment after the keys. */
const takenMs = 400;

const { SendInput } = systemFunctions("user32.dll", {
  SendInput: "uint32_t SendInput(uint32_t, void *, int)",
});
const BYTES_OF_ONE = 40;
const [CONTROL, V, RELEASED] = [0x11, 0x56, 2];

function pressPaste(): void {
  const keys = [
    [CONTROL, 0],
    [V, 0],
    [V, RELEASED],
    [CONTROL, RELEASED],
  ].map(([key, flags]) => {
    const input = Buffer.alloc(BYTES_OF_ONE);
    input.writeUInt32LE(1);
    input.writeUInt16LE(key!, 8);
    input.writeUInt32LE(flags!, 12);
    return input;
  });
  if (SendInput(keys.length, Buffer.concat(keys), BYTES_OF_ONE) !== keys.length)
    throw new Error("Windows 没有接受按键");
}

export async function pasteText(text: string): Promise<void> {
  const before = await windowsClipboard.readText();
  await windowsClipboard.writeText(text);
  await delay(settledMs);
  pressPaste();
  await delay(takenMs);
  if (before && (await windowsClipboard.readText()) === text) await windowsClipboard.writeText(before);
}
