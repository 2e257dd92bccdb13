/**
 * The files in a clipboard that somebody means to paste. Spreadsheets put a picture of the copied cells beside their
 * text, and whoever pastes cells wants these.
 */
export function pastedFiles(clipboard: Pick<DataTransfer, "files" | "getData">): File[] {
  const hasCells = /<table\b/i.test(clipboard.getData("text/html")) && clipboard.getData("text/plain").trim() !== "";
  return hasCells ? [] : [...clipboard.files];
}
