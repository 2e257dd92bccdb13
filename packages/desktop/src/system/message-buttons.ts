/*
 * Fills in the buttons of a message box, so that the code showing it has at least one label and
 * two valid indexes.
 */
import type { Dialogs } from "../runtime";

export type MessageOptions = Parameters<Dialogs["showMessage"]>[0];

export interface MessageButtons {
  labels: readonly string[];
  defaultButton: number;
  cancelButton: number;
}

/** The buttons of a message box with everything that the caller left open. */
export function messageButtons(options: MessageOptions): MessageButtons {
  const labels = options.buttons?.length ? options.buttons : ["确定"];
  // An index without a label counts as not given: with two labels, a `cancelButton` of 2 becomes
  // 1.
  const valid = (index: number | undefined, otherwise: number) =>
    index !== undefined && labels[index] !== undefined ? index : otherwise;
  return {
    labels,
    defaultButton: valid(options.defaultButton, 0),
    cancelButton: valid(options.cancelButton, labels.length - 1),
  };
}
