/*
 * Shows the file choosers and message boxes of macOS by running small scripts, each built once
 * from `frame` around its own body. A request travels to its script as JSON and is never pasted
 * into the script's text, so quotes or line breaks in a title do no harm. A cancelled dialog comes
 * back as null, which each method turns into its own empty answer: no files, no path or the
 * cancelling button.
 */
import { stat } from "node:fs/promises";
import path from "node:path";
import type { Dialogs } from "../../runtime";
import { messageButtons } from "../message-buttons";
import { runScript } from "./run-script";

// The number that the system gives to "the user cancelled".
const frame = (body: string) => `
function run([json]) {
  const request = JSON.parse(json);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  try {
    ${body}
  } catch (error) {
    if (error.errorNumber === -128) return JSON.stringify(null);
    throw error;
  }
}`;

const place = `
    const options = { withPrompt: request.title };
    if (request.folder) options.defaultLocation = Path(request.folder);`;

/**
 * One choice yields a single path and several yield an array; `concat` makes an array of both, and
 * `String` turns the path objects into plain text.
 */
const openScript = frame(`${place}
    options.multipleSelectionsAllowed = request.multiple;
    const chosen = request.directories ? app.chooseFolder(options) : app.chooseFile(options);
    return JSON.stringify([].concat(chosen).map(String));`);

const saveScript = frame(`${place}
    if (request.name) options.defaultName = request.name;
    return JSON.stringify(String(app.chooseFileName(options)));`);

/**
 * The system counts buttons from 1 and we from 0, hence the added ones. Pressing the cancelling
 * button raises the cancel error, so `indexOf` sees the other buttons only.
 */
const messageScript = frame(`
    const { buttonReturned } = app.displayDialog(request.text, {
      withTitle: request.title,
      withIcon: request.icon,
      buttons: request.labels,
      defaultButton: request.defaultButton + 1,
      cancelButton: request.cancelButton + 1,
    });
    return JSON.stringify(request.labels.indexOf(buttonReturned));`);

const icons = { info: "note", warning: "caution", error: "stop" } as const;

/** File filters are left out: the system would grey out our own file types, which it does not know. */
export const macosDialogs: Dialogs = {
  async openFiles({ title = "选择", startIn, multiple = false, directories = false }) {
    const request = { title, folder: await existingFolder(startIn), multiple, directories };
    return (await runScript<string[] | null>(openScript, request)) ?? [];
  },
  async saveFile({ title = "保存", suggestedPath }) {
    // For "/a/b.md" the dialog starts in "/a" and suggests "b.md". If "/a" is not there, the name
    // is still suggested and the system picks the folder.
    const folder = suggestedPath && (await existingFolder(path.dirname(suggestedPath)));
    const request = { title, folder, name: suggestedPath && path.basename(suggestedPath) };
    return (await runScript<string | null>(saveScript, request)) ?? undefined;
  },
  async showMessage(options) {
    const { kind, title, text } = options;
    const buttons = messageButtons(options);
    try {
      const request = { title, text, icon: icons[kind], ...buttons };
      return (await runScript<number | null>(messageScript, request)) ?? buttons.cancelButton;
    } catch {
      process.stderr.write(`${title}\n${text}\n`);
      // Nobody saw the message, so the caller may have named a separate answer for this case;
      // without one it counts as cancelled.
      return options.unshownButton ?? buttons.cancelButton;
    }
  },
};

/** The dialogs fail when they are to start in a folder that is not there. */
async function existingFolder(folder: string | undefined): Promise<string | undefined> {
  // A relative path would be resolved against our own working folder, so it is dropped and the
  // system picks the place.
  if (!folder || !path.isAbsolute(folder)) return undefined;
  const stats = await stat(folder).catch(() => undefined);
  return stats?.isDirectory() ? folder : undefined;
}
