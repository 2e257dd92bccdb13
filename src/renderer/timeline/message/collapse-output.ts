const mostCharacters = 3_000;
export const previewLines = 15;

/** The beginning of a long output, and how much there is in all. */
export function collapseOutput(text: string, shownLines: number): { text: string; isCut: boolean; total: number } {
  const lines = text.split(/\r?\n/);
  const total = lines.length;
  if (text.length <= mostCharacters && total <= previewLines) return { text, isCut: false, total };
  const shown = lines.slice(0, shownLines).join("\n");
  if (shownLines <= previewLines && shown.length > mostCharacters) {
    return { text: `${shown.slice(0, mostCharacters)}…`, isCut: true, total };
  }
  return { text: shown, isCut: shownLines < total, total };
}
