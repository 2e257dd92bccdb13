const codePattern = /```[\s\S]*?```|`[^`\n]*`/g;

/** Writes formulas between \( \) and \[ \] the way the parser reads them, outside code. */
export function normalizeMathDelimiters(text: string): string {
  if (!text.includes("\\(") && !text.includes("\\[")) return text;
  const code: string[] = [];
  return text
    .replace(codePattern, (piece) => `\u0000${code.push(piece) - 1}\u0000`)
    .replace(/\\\[([\s\S]+?)\\\]/g, (_, formula: string) => `$$${formula}$$`)
    .replace(/\\\(([\s\S]+?)\\\)/g, (_, formula: string) => `$${formula}$`)
    .replace(/\u0000(\d+)\u0000/g, (placeholder, index: string) => code[Number(index)] ?? placeholder);
}
