export { cellAt, cellNumber } from "./formulas/calculator";
export { columnOf, relativeFormula } from "./formulas/parse";
export { Fault } from "./formulas/values";
export { builtInFormat, isDateSection, sectionsOf } from "./number-formats";
export { numberText } from "./number-text";
export { inNumerals } from "./numerals";
export { isCalculated, missingAnswers, type Answer } from "./results";
export { attribute, cells, encoded } from "./xml";
