const MOST_CHARACTERS = 60;

/** What a stranger calls themselves, on one short line. Marks of direction would turn around the words beside it. */
export function foreignName(given: unknown): string {
  if (typeof given !== "string") return "";
  return given.replace(/\s+/g, " ").replace(/\p{C}/gu, "").trim().slice(0, MOST_CHARACTERS);
}
