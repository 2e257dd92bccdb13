/*
 * Passes text through `pbpaste` and `pbcopy`, and a picture as PNG bytes through a script for
 * AppKit, which reads them from its standard input. The text programs share one environment that
 * fixes the character set.
 */
import { runProcess } from "../../processes";
import type { Clipboard } from "../../runtime";
import { runScript } from "./run-script";

const imageScript = `
ObjC.import("AppKit");
function run() {
  const png = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile;
  const board = $.NSPasteboard.generalPasteboard;
  board.clearContents;
  return JSON.stringify(board.setDataForType(png, "public.png"));
}`;

// Without it both programs take another character set when we were not started from a terminal.
const environment = () => ({ ...process.env, LC_ALL: undefined, LC_CTYPE: "UTF-8" });

export const macosClipboard: Clipboard = {
  async readText() {
    return (await runProcess("pbpaste", ["-Prefer", "txt"], { env: environment() })).stdout;
  },
  async writeText(text) {
    const { exitCode } = await runProcess("pbcopy", [], { env: environment(), input: text });
    if (exitCode !== 0) throw new Error("无法写入剪贴板");
  },
  async writeImage(png) {
    // The script answers false when the pasteboard refuses the data; a script that fails
    // altogether already throws in `runScript`.
    if (!(await runScript<boolean>(imageScript, null, { input: png }))) throw new Error("无法写入剪贴板");
  },
};
