import { standalone } from "@riziro/shared";
import { askShell, type Shell } from "./shell-process";

export async function pasteText(text: string): Promise<void> {
  const isGivenBack = await askShell(paste, text);
  if (!isGivenBack) console.warn("[语音输入] 无法还原剪贴板");
}

/**
 * The clipboard is the person's: whatever they have copied, a picture or files too, is there again afterwards. False when
 * that could not be done. The text is where it belongs then: whoever heard of a failure would paste it a second time.
 */
const paste = standalone(function paste(
  { call, openClipboard, takeFromClipboard, putOnClipboard }: Shell,
  text: string,
): boolean {
  const [settledMs, takenMs] = [80, 400];
  const wait = (ms: number) => call("kernel32", "void Sleep(uint32_t)", ms);
  const close = () => call("user32", "int CloseClipboard()");
  const [words, own] = [13, Buffer.from(`${text}\0`, "utf16le")];

  function take(): [number, Buffer][] {
    const taken: [number, Buffer][] = [];
    const next = (format: number) => call("user32", "uint32_t EnumClipboardFormats(uint32_t)", format) as number;
    // These are no memory but objects. Windows makes such a picture anew out of the bitmap that stands beside it.
    const isObject = (format: number) => [2, 3, 9, 14].includes(format) || (format >= 0x80 && format < 0xc000);
    for (let format = next(0); format; format = next(format)) {
      const name = Buffer.alloc(128);
      call("user32", "int GetClipboardFormatNameW(uint32_t, void *, int)", format, name, name.length / 2);
      // They lead to the program from which it was copied, and it hears that its copy is gone.
      const isOfOwner = /^(DataObject|Ole Private Data)\0/.test(name.toString("utf16le"));
      const bytes = isObject(format) || isOfOwner ? undefined : takeFromClipboard(format);
      if (bytes) taken.push([format, bytes]);
    }
    return taken;
  }
  function put(contents: readonly [number, Buffer][]): void {
    call("user32", "int EmptyClipboard()");
    for (const [format, bytes] of contents) putOnClipboard(format, bytes);
  }
  function press(...keys: [key: number, isReleased: number][]): void {
    const inputs = keys.map(([key, isReleased]) => {
      const input = Buffer.alloc(40);
      input.writeUInt32LE(1);
      input.writeUInt16LE(key, 8);
      input.writeUInt32LE(isReleased * 2, 12);
      return input;
    });
    const count = call("user32", "uint32_t SendInput(uint32_t, void *, int)", keys.length, Buffer.concat(inputs), 40);
    if (count !== keys.length) throw new Error("按键没有被接受");
  }

  openClipboard();
  const before = take();
  put([[words, own]]);
  close();
  // Programs that keep a list of what was copied look at it first.
  wait(settledMs);
  const [control, v] = [0x11, 0x56];
  press([control, 0], [v, 0], [v, 1], [control, 1]);
  // A program reads what it pastes a moment after the keys.
  wait(takenMs);
  try {
    openClipboard();
    const isStillOwn = takeFromClipboard(words)?.subarray(0, own.length).equals(own);
    if (isStillOwn && before.length > 0) put(before);
    close();
    return true;
  } catch {
    return false;
  }
});
