const codeOrFormula = /```[\s\S]*?```|`[^`\n]*`|\\\[([\s\S]+?)\\\]|\\\(([\s\S]+?)\\\)/g;

/** Writes formulas between \( \) and \[ \] the way the parser reads them, outside code. */
export function normalizeMathDelimiters(text: string): string {
  if (!text.includes("\\(") && !text.includes("\\[")) return text;
  return text.replace(codeOrFormula, (code, display?: string, inline?: string) =>
    display ? `$$${display}$$` : inline ? `$${inline}$` : code,
  );
}
