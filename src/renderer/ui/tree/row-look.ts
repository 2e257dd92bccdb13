/** One line of a list of files. Buttons marked with `rowButton` show while the pointer or the focus is on it. */
export const fileRow =
  "group/row flex h-7 cursor-default items-center gap-1.5 rounded-sm pr-0.5 pl-2 -outline-offset-2 select-none hover:bg-hover";
export const selectedRow = "session-item-selected bg-selected!";
export const rowButton = "hidden group-focus-within/row:flex group-hover/row:flex has-data-[state=open]:flex";
export const rowNote = "group-focus-within/row:hidden group-hover/row:hidden group-has-data-[state=open]/row:hidden";

export const indentOf = (depth: number) => ({ paddingLeft: `${4 + depth * 12}px` });
