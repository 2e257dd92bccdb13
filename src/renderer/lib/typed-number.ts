/** Full-width signs are the ordinary ones, and an input method writes "。" where the point is. */
export const plainSigns = (text: string): string => text.normalize("NFKC").replaceAll("。", ".").trim();

/** The number that somebody has typed, with its unit or without; undefined for what is none, or could be two. */
export function readTypedNumber(text: string, unit = ""): number | undefined {
  const plain = plainSigns(text);
  const number = (unit && plain.endsWith(unit) ? plain.slice(0, -unit.length) : plain).trim();
  const ungrouped = /^\d{1,3}(,\d{3})+(\.\d+)?$/.test(number) ? number.replaceAll(",", "") : number;
  return /^[+-]?(\d+\.?\d*|\.\d+)$/.test(ungrouped) ? Number(ungrouped) : undefined;
}
