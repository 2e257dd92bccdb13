/*
 * Turns dialog options into kdialog's arguments, and its exit code and output back into paths or a
 * button's index. The message arguments and chosenButton have to agree: both ask isList which form
 * is shown, and both give the yes button to the default and the no button to the remaining one.
 */
import type { FileFilter } from "../../runtime";
import { filterPatterns, otherButtons, type DialogProgram } from "./dialog-program";

const messageKinds = { info: "--msgbox", warning: "--sorry", error: "--error" } as const;

export const kdialog: DialogProgram = {
  openFiles: ({ title, startIn = ".", filters, multiple, directories }) => [
    ...titled(title),
    ...(multiple && !directories ? ["--multiple", "--separate-output"] : []),
    ...(directories
      ? ["--getexistingdirectory", startIn]
      : ["--getopenfilename", startIn, ...filterArguments(filters)]),
  ],
  saveFile: ({ title, suggestedPath = ".", filters }) => [
    ...titled(title),
    "--getsavefilename",
    suggestedPath,
    ...filterArguments(filters),
  ],
  message({ kind, title, text }, buttons) {
    const { labels, defaultButton, cancelButton } = buttons;
    const content = richText(text);
    if (labels.length === 1) return [...titled(title), `--ok-label=${labels[0]}`, messageKinds[kind], content];
    if (isList(buttons)) {
      // Each item's tag is its index, and kdialog prints the chosen tag, so "2" on the output is
      // already the answer.
      const items = labels.flatMap((label, index) => [String(index), label]);
      return [...titled(title), `--default=${labels[defaultButton]}`, "--menu", content, ...items];
    }
    // For 保存, 不保存, 取消 with default 0 and cancel 2, the third is 1. Exit codes 0, 1 and 2 then lead
    // back to buttons 0, 1 and 2.
    const [third] = otherButtons(buttons);
    const warns = kind === "info" ? "" : "warning";
    return [
      ...titled(title),
      `--yes-label=${labels[defaultButton]}`,
      `--no-label=${labels[third ?? cancelButton]}`,
      ...(third === undefined ? [] : [`--cancel-label=${labels[cancelButton]}`]),
      third === undefined ? `--${warns}yesno` : `--${warns}yesnocancel`,
      content,
    ];
  },
  // Relies on --separate-output, which puts each of several paths on its own line.
  chosenPaths: (stdout) => stdout.split("\n").filter((path) => path !== ""),
  chosenButton(exitCode, stdout, buttons) {
    if (isList(buttons)) return exitCode === 0 ? Number(stdout) : buttons.cancelButton;
    if (exitCode === 0) return buttons.defaultButton;
    // With two buttons there is no third, so the no button is the cancelling one.
    return exitCode === 1 ? (otherButtons(buttons)[0] ?? buttons.cancelButton) : buttons.cancelButton;
  },
};

/**
 * The program's question box always prefers the consenting button. Where the cautious one is the default, and where
 * there are more buttons than the box has, a list takes its place.
 */
function isList({ labels, defaultButton, cancelButton }: Parameters<DialogProgram["message"]>[1]): boolean {
  return labels.length > 3 || (labels.length > 1 && defaultButton === cancelButton);
}

function titled(title: string | undefined): string[] {
  return title ? [`--title=${title}`] : [];
}

/** The program reads markup and backslash codes in a plain text, so it gets markup in which nothing is left to read. */
function richText(text: string): string {
  // A single pass, so the ampersands it inserts are not escaped again: "<" becomes "&#60;".
  const escaped = text.replace(/[&<>\\]/g, (character) => `&#${character.charCodeAt(0)};`);
  return `<p style="white-space: pre-wrap">${escaped}</p>`;
}

function filterArguments(filters: FileFilter[] = []): string[] {
  const lines = filters.map(({ name, extensions }) => {
    // Brackets, bars and line breaks separate the parts of a filter and may not occur in its name.
    // 图片 with png and jpg gives "图片 (*.png *.jpg)".
    return `${name.replace(/[()|\n]/g, " ")} (${filterPatterns(extensions).join(" ")})`;
  });
  return lines.length > 0 ? [lines.join("\n")] : [];
}
