import { runProcess, type ProcessResult } from "../../processes";
import { UnavailableError, type Dialogs } from "../../runtime";
import { messageButtons } from "../message-buttons";
import type { DialogProgram } from "./dialog-program";
import { kdialog } from "./kdialog";
import { hasDisplay, installedProgram } from "./programs";
import { zenity } from "./zenity";

const programs = { zenity, kdialog } satisfies Record<string, DialogProgram>;

export function createLinuxDialogs(): Dialogs & { whyUnavailable(): string | undefined } {
  const installed = installedProgram(() =>
    process.env["XDG_CURRENT_DESKTOP"]?.includes("KDE")
      ? (["kdialog", "zenity"] as const)
      : (["zenity", "kdialog"] as const),
  );

  function whyUnavailable(): string | undefined {
    if (!hasDisplay()) return "没有可用的图形桌面，无法显示对话框。";
    return installed() ? undefined : "缺少显示对话框的程序，请安装 zenity 或 kdialog。";
  }

  function program() {
    const why = whyUnavailable();
    if (why) throw new UnavailableError("file-dialogs", why);
    const name = installed()!;
    return { name, form: programs[name] };
  }

  async function choose(argumentsOf: (form: DialogProgram) => string[]): Promise<string[]> {
    const { name, form } = program();
    const result = await runProcess(name, argumentsOf(form));
    checkShown(result);
    return result.exitCode === 0 ? form.chosenPaths(result.stdout) : [];
  }

  return {
    whyUnavailable,
    openFiles: (options) => choose((form) => form.openFiles(options)),
    saveFile: async (options) => (await choose((form) => form.saveFile(options)))[0],
    async showMessage(options) {
      const buttons = messageButtons(options);
      try {
        const { name, form } = program();
        const result = await runProcess(name, form.message(options, buttons));
        checkShown(result);
        return form.chosenButton(result.exitCode!, result.stdout, buttons);
      } catch {
        process.stderr.write(`${options.title}\n${options.text}\n`);
        return buttons.cancelButton;
      }
    },
  };
}

/** Programs end with 1 when the user cancelled, and also when they found no display. */
function checkShown({ exitCode, stderr }: ProcessResult): void {
  const isAnswered = exitCode !== null && exitCode <= 2;
  if (!isAnswered || /(open|connect to) display/.test(stderr)) {
    throw new UnavailableError("file-dialogs", "对话框无法显示，请检查图形桌面是否正常。");
  }
}
