import { setTimeout as delay } from "node:timers/promises";
import { runProcess } from "../../processes";
import { macosClipboard } from "./clipboard";
import { runScript } from "./run-script";

const settledMs = 80;
/** A program reads what it pastes a moment after the keys. */
const takenMs = 400;
/** A picture of a large screen comes in several forms. */
const mostCopiedBytes = 400 * 1024 * 1024;

/** By item, the content of each type in Base64. */
type Copied = [type: string, content: string][][];

const takeScript = `
ObjC.import("AppKit");
function run() {
  const items = $.NSPasteboard.generalPasteboard.pasteboardItems.js || [];
  return JSON.stringify(items.map((item) => item.types.js.flatMap((type) => {
    const content = item.dataForType(type);
    return content.isNil() ? [] : [[type.js, content.base64EncodedStringWithOptions(0).js]];
  })));
}`;
const giveBackScript = `
ObjC.import("AppKit");
function run() {
  const input = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile;
  const copied = JSON.parse($.NSString.alloc.initWithDataEncoding(input, $.NSUTF8StringEncoding).js);
  const items = copied.map((contents) => {
    const item = $.NSPasteboardItem.alloc.init;
    for (const [type, content] of contents) {
      item.setDataForType($.NSData.alloc.initWithBase64EncodedStringOptions(content, 0), type);
    }
    return item;
  });
  const board = $.NSPasteboard.generalPasteboard;
  board.clearContents;
  return JSON.stringify(board.writeObjects($(items)));
}`;

/** Asks the person too, when they have not decided yet. */
const trustScript = `
ObjC.import("ApplicationServices");
function run() {
  const options = $.NSDictionary.dictionaryWithObjectForKey(true, "AXTrustedCheckOptionPrompt");
  return JSON.stringify($.AXIsProcessTrustedWithOptions(options));
}`;
const keysScript = 'tell application "System Events" to keystroke "v" using command down';

/** The clipboard is the person's: whatever they have copied, a picture or files too, is there again afterwards. */
export async function pasteText(text: string): Promise<void> {
  const before = await runScript<Copied>(takeScript, null, { maxOutputBytes: mostCopiedBytes }).catch(
    (error: unknown) => {
      console.warn("[语音输入] 无法记住剪贴板的内容:", error);
      return [];
    },
  );
  await macosClipboard.writeText(text);
  await delay(settledMs);
  // Where the system's scripts cannot ask that, the keys find out.
  if (!(await runScript<boolean>(trustScript, null).catch(() => true))) {
    throw new Error("需要在 macOS 系统设置中允许 Riziro 使用辅助功能");
  }
  const { exitCode, stderr } = await runProcess("osascript", ["-e", keysScript], { timeoutMs: 2_000 });
  if (exitCode !== 0) throw new Error(stderr.trim() || "系统没有接受粘贴按键");
  await delay(takenMs);
  // The text is where it belongs: whoever heard of a failure now would paste it a second time.
  await giveBack(before, text).catch((error: unknown) => console.warn("[语音输入] 无法还原剪贴板:", error));
}

async function giveBack(before: Copied, pasted: string): Promise<void> {
  if (before.length === 0 || (await macosClipboard.readText()) !== pasted) return;
  const input = Buffer.from(JSON.stringify(before));
  if (!(await runScript<boolean>(giveBackScript, null, { input }))) throw new Error("系统没有接受原来的内容");
}
