/** A text field knows only one kind of line end, and saving must not change all lines of a file. */
export const withLineEndsOf = (stored: string, text: string) =>
  stored.includes("\r\n") ? text.replace(/\r?\n/g, "\r\n") : text;
