/** Formulas of other programs are pictures in a document, and nobody should take them for none. */
export const FORMULA_PICTURE = "[公式图片]";

/** As documents call the programs that make them. */
export const isFormulaProgram = (name: string | undefined): boolean => /^Equation/i.test(name ?? "");
