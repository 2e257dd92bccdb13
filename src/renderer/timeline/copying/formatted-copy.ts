/** Marks what our own pages have copied. Its HTML is plain, so our editors take its form over. */
export const OWN_COPY_TYPE = "application/x-riziro-form";

/** Without these lines, other programs show a table as columns of words. */
export const TABLE_LINES = { border: "1", style: "border-collapse: collapse" };
const linedTable = `<table border="${TABLE_LINES.border}" style="${TABLE_LINES.style}">`;

export function fillClipboard(clipboard: DataTransfer, text: string, html: string): void {
  clipboard.setData("text/plain", text);
  clipboard.setData("text/html", html.replaceAll("<table>", linedTable));
  clipboard.setData(OWN_COPY_TYPE, "1");
}

/** Writers get the form, and who only takes text gets the text. Must follow a click or a key. */
export const copyFormatted = (text: string, html: string): void =>
  copyBy((clipboard) => fillClipboard(clipboard, text, html));

/** The way that is open to pages in a tab of the browser, too. Must follow a click or a key. */
export function copyBy(fill: (clipboard: DataTransfer) => void): void {
  const take = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    fill(event.clipboardData!);
  };
  document.addEventListener("copy", take, { capture: true, once: true });
  const isCopied = document.execCommand("copy");
  document.removeEventListener("copy", take, { capture: true });
  if (!isCopied) throw new DOMException("The browser refuses to copy", "NotAllowedError");
}
