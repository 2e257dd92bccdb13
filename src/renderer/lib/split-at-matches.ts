import { createWordFinder, type TextPlace } from "@riziro/shared/text-search";

/** The text in pieces; every second one is a place where the words stand. */
export const splitAtMatches = (text: string, query: string): string[] => splitAt(text, createWordFinder(query)(text));

function splitAt(text: string, places: readonly TextPlace[]): string[] {
  const borders = [0, ...places.flat(), text.length];
  return borders.slice(1).map((to, index) => text.slice(borders[index], to));
}
