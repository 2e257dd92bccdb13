/*
 * Moves a file to the trash and finds the application that opens a file by default, both through
 * scripts that call the system's Objective-C classes. Each script gets the path inside a JSON
 * argument, and `runScript` parses its answer.
 */
import type { DefaultApplication } from "../../runtime";
import { runScript } from "./run-script";

const trashScript = `
ObjC.import("Foundation");
function run([request]) {
  const file = $.NSURL.fileURLWithPath(JSON.parse(request).path);
  return JSON.stringify(Boolean($.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(file, null, null)));
}`;

/**
 * Without an application the answer is the text "null", which becomes undefined for the caller.
 * The icon is redrawn at 32 by 32 points before it is encoded, and a name such as "Notes.app"
 * loses its ending.
 */
const applicationScript = `
ObjC.import("AppKit");
function run([request]) {
  const workspace = $.NSWorkspace.sharedWorkspace;
  const application = workspace.URLForApplicationToOpenURL($.NSURL.fileURLWithPath(JSON.parse(request).path));
  if (application.isNil()) return "null";
  const icon = $.NSImage.alloc.initWithSize({ width: 32, height: 32 });
  icon.lockFocus;
  workspace.iconForFile(application.path).drawInRect({ origin: { x: 0, y: 0 }, size: icon.size });
  icon.unlockFocus;
  const asPng = 4; // its name has changed between versions of the system
  const png = $.NSBitmapImageRep.imageRepWithData(icon.TIFFRepresentation).representationUsingTypeProperties(asPng, $());
  return JSON.stringify({
    name: application.lastPathComponent.js.replace(/\\.app$/, ""),
    appPath: application.path.js,
    iconDataUrl: "data:image/png;base64," + png.base64EncodedStringWithOptions(0).js,
  });
}`;

export async function moveToTrash(path: string): Promise<void> {
  if (!(await runScript<boolean>(trashScript, { path }))) throw new Error("系统没有把它移到废纸篓");
}

export const defaultApplicationFor = async (path: string) =>
  (await runScript<DefaultApplication | null>(applicationScript, { path })) ?? undefined;
