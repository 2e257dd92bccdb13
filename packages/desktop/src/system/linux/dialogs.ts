/*
 * Shows file dialogs and messages with zenity or kdialog, or with GTK where neither is installed.
 * Each call passes through available, which throws the reason when nothing can be shown. For a
 * program, its form builds the command line and later reads the exit code and output; for GTK, a
 * request object goes to askWithGtk. A cancelled file dialog gives an empty list or undefined,
 * while one that could not appear throws.
 */
import { homedir } from "node:os";
import { basename, dirname, isAbsolute } from "node:path";
import { environmentToShow, runProcess, type ProcessResult } from "../../processes";
import { UnavailableError, type Dialogs, type FileFilter } from "../../runtime";
import { messageButtons } from "../message-buttons";
import { filterPatterns, type DialogProgram } from "./dialog-program";
import { askWithGtk, hasGtk, type GtkRequest } from "./gtk";
import { kdialog } from "./kdialog";
import { hasDisplay, installedProgram } from "./programs";
import { zenity } from "./zenity";

const programs = { zenity, kdialog } satisfies Record<string, DialogProgram>;
const openTitle = ({ title, directories }: { title?: string; directories?: boolean }) =>
  title ?? (directories ? "选择文件夹" : "选择文件");
const saveTitle = "保存文件";
const notShown = () => new UnavailableError("file-dialogs", "对话框无法显示，请检查图形桌面是否正常。");

/**
 * Both programs are candidates on each desktop; only the order differs, so KDE gets kdialog first
 * and others zenity.
 */
export const dialogProgram = () =>
  installedProgram(() =>
    process.env["XDG_CURRENT_DESKTOP"]?.includes("KDE")
      ? (["kdialog", "zenity"] as const)
      : (["zenity", "kdialog"] as const),
  );

/** The desktop's own program where there is one, since it has that desktop's look; else GTK. */
export function createLinuxDialogs(): Dialogs & { whyUnavailable(): string | undefined } {
  const installed = dialogProgram();

  function whyUnavailable(): string | undefined {
    if (!hasDisplay()) return "没有可用的图形桌面，无法显示对话框。";
    return installed() || hasGtk() ? undefined : "缺少显示对话框的程序，请安装 zenity 或 kdialog。";
  }

  // When no program is found, whyUnavailable has already made sure that GTK is there.
  function available(): Dialogs {
    const why = whyUnavailable();
    if (why) throw new UnavailableError("file-dialogs", why);
    const name = installed();
    return name ? dialogsOfProgram(name) : gtkDialogs;
  }

  return {
    whyUnavailable,
    openFiles: async (options) => available().openFiles(options),
    saveFile: async (options) => available().saveFile(options),
    async showMessage(options) {
      try {
        // The await matters: without it a rejected dialog would slip past the catch.
        return await available().showMessage(options);
      } catch {
        // Code that asks a question still gets an answer when no dialog appears: the text goes to
        // the error output, and the button is the one named for this case, or else the cancelling
        // one.
        process.stderr.write(`${options.title}\n${options.text}\n`);
        return options.unshownButton ?? messageButtons(options).cancelButton;
      }
    },
  };
}

function dialogsOfProgram(name: keyof typeof programs): Dialogs {
  const form = programs[name];

  /** Programs end with 1 when the user cancelled, and also when they found no display. */
  async function run(args: string[], signal?: AbortSignal): Promise<ProcessResult> {
    // A file without a folder of its own is saved where the person's files are.
    const place = { cwd: homedir(), env: await environmentToShow() };
    const result = await runProcess(name, args, { ...place, ...(signal && { signal }) });
    // A dialog ended through its signal is no failure to show, so this comes before the check of
    // the exit code.
    if (result.interruption) return result;
    // Code 2 is a regular answer too: kdialog gives it for the cancel button of a question with
    // three buttons.
    const isAnswered = result.exitCode !== null && result.exitCode <= 2;
    if (!isAnswered || /(open|connect to) display/.test(result.stderr)) throw notShown();
    return result;
  }
  const chosen = ({ exitCode, stdout }: ProcessResult) => (exitCode === 0 ? form.chosenPaths(stdout) : []);

  return {
    // Without a folder GTK begins with what was used last: often an empty list, where no path can be typed either.
    openFiles: async ({ startIn = homedir(), ...options }) =>
      chosen(await run(form.openFiles({ ...options, startIn, title: openTitle(options) }), options.signal)),
    // A cancelled dialog gives an empty list, whose first element is undefined.
    saveFile: async (options) => chosen(await run(form.saveFile({ title: saveTitle, ...options })))[0],
    async showMessage(options) {
      const buttons = messageButtons(options);
      const { exitCode, stdout } = await run(form.message(options, buttons));
      return form.chosenButton(exitCode!, stdout, buttons);
    },
  };
}

/**
 * Only a missing answer means that GTK failed; a closed window comes back as an answer with a
 * negative button.
 */
async function ask(request: GtkRequest, signal?: AbortSignal) {
  const answer = await askWithGtk(request, signal);
  if (!answer) throw notShown();
  return answer;
}

/**
 * GTK patterns distinguish case, so "md" becomes "*.md" and "*.MD".
 */
const gtkFilters = (filters: FileFilter[] = []) =>
  filters.map(({ name, extensions }) => ({
    name,
    patterns: filterPatterns(extensions).flatMap((pattern) => [pattern, pattern.toUpperCase()]),
  }));

const gtkDialogs: Dialogs = {
  async openFiles(options) {
    const { startIn: folder = homedir(), filters, multiple, directories, signal } = options;
    const subject = directories
      ? ({ kind: "folder" } as const)
      : ({ kind: "open", filters: gtkFilters(filters) } as const);
    // The default button has to be the confirming one, since GTK returns paths for that button
    // alone.
    const request = {
      ...subject,
      title: openTitle(options),
      folder,
      multiple,
      buttons: ["取消", "选择"],
      defaultButton: 1,
    };
    return (await ask(request, signal)).paths;
  },
  async saveFile({ title = saveTitle, suggestedPath = "", filters }) {
    // "/home/a/x.md" opens /home/a with the name x.md; a bare "草稿.md" opens the home folder.
    const folder = isAbsolute(suggestedPath) ? dirname(suggestedPath) : homedir();
    const place = { folder, fileName: basename(suggestedPath), filters: gtkFilters(filters) };
    return (await ask({ kind: "save", title, ...place, buttons: ["取消", "保存"], defaultButton: 1 })).paths[0];
  },
  async showMessage(options) {
    const { labels: buttons, defaultButton, cancelButton } = messageButtons(options);
    const { kind, title, text } = options;
    const { button } = await ask({ kind, title, text, buttons, defaultButton });
    // Closing the window counts as pressing the cancel button.
    return button < 0 ? cancelButton : button;
  },
};
