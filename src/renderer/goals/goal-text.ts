import { draftInWords } from "@riziro/shared/quotes";

/** Its mentions by name, on one or two lines. */
export const goalInWords = (goal: string): string => draftInWords(goal).replace(/\s+/g, " ").trim();
