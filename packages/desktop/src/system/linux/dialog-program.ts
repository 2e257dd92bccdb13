import type { Dialogs } from "../../runtime";
import type { MessageButtons, MessageOptions } from "../message-buttons";

type OpenOptions = Parameters<Dialogs["openFiles"]>[0];
type SaveOptions = Parameters<Dialogs["saveFile"]>[0];

/** The command line of a program that shows dialogs, and how to read what it answers. */
export interface DialogProgram {
  openFiles(options: OpenOptions): string[];
  saveFile(options: SaveOptions): string[];
  message(options: MessageOptions, buttons: MessageButtons): string[];
  chosenPaths(stdout: string): string[];
  /** Index of the chosen button. */
  chosenButton(exitCode: number, stdout: string, buttons: MessageButtons): number;
}

export function otherButtons({ labels, defaultButton, cancelButton }: MessageButtons): number[] {
  return labels.map((_label, index) => index).filter((index) => index !== defaultButton && index !== cancelButton);
}

/** Patterns of a filter; none of its extensions means every file. */
export function filterPatterns(extensions: readonly string[]): string[] {
  return extensions.length === 0 || extensions.includes("*") ? ["*"] : extensions.map((extension) => `*.${extension}`);
}
