import type { FileFilter } from "../../runtime";
import { filterPatterns, otherButtons, type DialogProgram } from "./dialog-program";

const messageKinds = { info: "--info", warning: "--warning", error: "--error" } as const;

export const zenity: DialogProgram = {
  openFiles: ({ title, startIn, filters, multiple, directories }) => [
    "--file-selection",
    ...optional("--title", title),
    // A folder opens only with a slash at its end; otherwise its parent opens with the folder marked.
    ...optional("--filename", startIn && `${startIn}/`),
    ...(directories ? ["--directory"] : (filters ?? []).map(filterArgument)),
    ...(multiple ? ["--multiple", "--separator=//"] : []),
  ],
  saveFile: ({ title, suggestedPath, filters }) => [
    "--file-selection",
    "--save",
    "--confirm-overwrite",
    ...optional("--title", title),
    ...optional("--filename", suggestedPath),
    ...(filters ?? []).map(filterArgument),
  ],
  message({ kind, title, text }, buttons) {
    const { labels, defaultButton, cancelButton } = buttons;
    const content = [`--title=${title}`, `--text=${text}`, "--no-markup", "--width=480"];
    if (labels.length === 1) return [messageKinds[kind], ...content, `--ok-label=${labels[0]}`];
    const [okButton, ...extra] = answersBeside(buttons);
    return [
      "--question",
      ...content,
      `--ok-label=${labels[okButton!]}`,
      `--cancel-label=${labels[cancelButton]}`,
      ...extra.map((index) => `--extra-button=${labels[index]}`),
      ...(defaultButton === cancelButton ? ["--default-cancel"] : []),
    ];
  },
  // Paths are absolute, so a separator of two slashes always stands before a third one and never inside a path.
  chosenPaths: (stdout) =>
    stdout
      .replace(/\n$/, "")
      .split(/\/\/(?=\/)/)
      .filter((path) => path !== ""),
  chosenButton(exitCode, stdout, buttons) {
    if (exitCode === 0) return answersBeside(buttons)[0] ?? 0;
    const extra = buttons.labels.indexOf(stdout.replace(/\n$/, ""));
    return extra < 0 ? buttons.cancelButton : extra;
  },
};

/** All buttons but the cancelling one, the default first. */
function answersBeside(buttons: Parameters<DialogProgram["message"]>[1]): number[] {
  const others = otherButtons(buttons);
  return buttons.defaultButton === buttons.cancelButton ? others : [buttons.defaultButton, ...others];
}

function optional(name: string, value: string | undefined): string[] {
  return value ? [`${name}=${value}`] : [];
}

function filterArgument({ name, extensions }: FileFilter): string {
  // The system tells capital letters apart, people do not.
  const patterns = filterPatterns(extensions).flatMap((pattern) => [...new Set([pattern, pattern.toUpperCase()])]);
  return `--file-filter=${name.replaceAll("|", " ")} | ${patterns.join(" ")}`;
}
