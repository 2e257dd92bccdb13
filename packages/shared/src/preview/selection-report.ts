/** An address that leads nowhere: it tells the browser around a file's page what has been selected there. */
const BEGINNING = "about:blank#riziro-selection=";

export const selectionReportAddress = (text: string): string => BEGINNING + encodeURIComponent(text);

export const isSelectionReport = (address: string) => address.startsWith(BEGINNING);

/** The selected text, empty when the selection has gone. Undefined for whatever is no such report. */
export function selectionOfReport(address: string): string | undefined {
  if (!isSelectionReport(address)) return undefined;
  try {
    return decodeURIComponent(address.slice(BEGINNING.length));
  } catch {
    return undefined;
  }
}
