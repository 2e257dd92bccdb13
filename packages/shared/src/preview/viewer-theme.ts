/** Colours that the file viewer takes over from the window that opened it. */
export const viewerThemeTokens = [
  "background",
  "foreground",
  "card",
  "popover",
  "muted",
  "muted-foreground",
  "border",
  "primary",
  "primary-foreground",
  "ring",
];

/** "225 11% 7%", also with a share of transparency, or "#1a2b3c". */
const colour = /^(\d{1,3}(\.\d+)?( \d{1,3}(\.\d+)?%){2}( \/ [\d.]{1,5}%?)?|#[\da-f]{3,8})$/i;

/** They travel in an address, and what becomes a style must be a colour and nothing else. */
export function acceptViewerThemeTokens(tokens: unknown): Record<string, string> {
  if (typeof tokens !== "object" || tokens === null) return {};
  return Object.fromEntries(
    Object.entries(tokens).filter(
      ([name, value]) => viewerThemeTokens.includes(name) && typeof value === "string" && colour.test(value),
    ),
  );
}
