/** An address that leads nowhere: it tells the browser around a file's page what has been selected there. */
const BEGINNING = "about:blank#riziro-selection=";

export const selectionReportAddress = (text: string): string => BEGINNING + encodeURIComponent(text);

/** The selected text, empty when the selection has gone. Undefined for every other address. */
export function selectionOfReport(address: string): string | undefined {
  if (!address.startsWith(BEGINNING)) return undefined;
  try {
    return decodeURIComponent(address.slice(BEGINNING.length));
  } catch {
    return undefined;
  }
}
