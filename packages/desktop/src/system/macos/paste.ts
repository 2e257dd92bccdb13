import { setTimeout as delay } from "node:timers/promises";
import { runProcess } from "../../processes";
import { macosClipboard } from "./clipboard";
import { runScript } from "./run-script";

const settledMs = 80;
/** A program reads what it pastes a moment after the keys. */
const takenMs = 400;

/** Asks the person too, when they have not decided yet. */
const trustScript = `
ObjC.import("ApplicationServices");
function run() {
  const options = $.NSDictionary.dictionaryWithObjectForKey(true, "AXTrustedCheckOptionPrompt");
  return JSON.stringify($.AXIsProcessTrustedWithOptions(options));
}`;
const keysScript = 'tell application "System Events" to keystroke "v" using command down';

export async function pasteText(text: string): Promise<void> {
  const before = await macosClipboard.readText();
  await macosClipboard.writeText(text);
  await delay(settledMs);
  // Where the system's scripts cannot ask that, the keys find out.
  if (!(await runScript<boolean>(trustScript, null).catch(() => true))) {
    throw new Error("需要在 macOS 系统设置中允许 Riziro 使用辅助功能");
  }
  const { exitCode, stderr } = await runProcess("/usr/bin/osascript", ["-e", keysScript], { timeoutMs: 2_000 });
  if (exitCode !== 0) throw new Error(stderr.trim() || "系统没有接受粘贴按键");
  await delay(takenMs);
  if (before && (await macosClipboard.readText()) === text) await macosClipboard.writeText(before);
}
