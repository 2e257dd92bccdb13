import { createTextSearch } from "@riziro/shared/conversations";

/** The text in pieces; every second one is a place where the words stand. */
export function splitAtMatches(text: string, query: string): string[] {
  const pattern = query ? createTextSearch(query)(text) : undefined;
  return pattern ? text.split(new RegExp(`(${pattern.source})`, "i")) : [text];
}
