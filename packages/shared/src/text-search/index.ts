/** One idea of which texts are equal, for everybody who looks for words. */
export { comparableText, type TextPlace } from "./comparable-text";
export { createFinder, type FindOptions, type TextFinder } from "./finder";
export { withWholeLetters } from "./look-alikes";
export { createWordFinder, wordsOf } from "./word-finder";
export { expressionFor, writtenForms, writtenPattern } from "./written-forms";
