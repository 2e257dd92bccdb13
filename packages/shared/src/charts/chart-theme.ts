/**
 * Turns the style tokens of a page into the colours and the bar radius that a chart is drawn with.
 * `chartThemeOf` looks up each token, `colourOf` makes a colour of it or takes the fixed one given
 * for its absence, and `barRadiusOf` reads the radius.
 */
export interface ChartTheme {
  foreground: string;
  muted: string;
  border: string;
  background: string;
  fontFamily?: string;
  palette?: readonly string[];
  barRadius?: number;
}

export const CHART_PALETTE: readonly string[] = [
  "#2992c8",
  "#bf7396",
  "#45a582",
  "#ae8acd",
  "#d8a541",
  "#5b9b97",
  "#b5836e",
  "#8392c5",
];

/** Our tokens are "hue saturation lightness"; those of a skin can be any colour. */
export function colourOf(token = "", otherwise = ""): string {
  const value = token.trim();
  if (!value) return otherwise;
  return value.startsWith("#") || value.includes("(") || /^[a-z]+$/i.test(value) ? value : `hsl(${value})`;
}

export function chartThemeOf(tokens: Readonly<Record<string, string>>, fontFamily?: string): ChartTheme {
  const colour = (name: string, otherwise: string) => colourOf(tokens[`--${name}`], otherwise);
  return {
    foreground: colour("foreground", "#171717"),
    muted: colour("muted-foreground", "#737373"),
    border: colour("border", "#e5e5e5"),
    background: colour("background", "#ffffff"),
    ...(fontFamily && { fontFamily }),
    palette: CHART_PALETTE.map((otherwise, index) => colour(`chart-${index + 1}`, otherwise)),
    barRadius: barRadiusOf(tokens["--radius"]),
  };
}

function barRadiusOf(radius = ""): number {
  const [, size, unit] = /^\s*([\d.]+)(px|rem|em)?\s*$/.exec(radius) ?? [];
  // "round" does not match, and "1.2.3" matches but is no number; both give 2.
  if (!Number.isFinite(Number(size ?? NaN))) return 2;
  const pixels = Number(size) * (unit === "rem" || unit === "em" ? 16 : 1);
  // A fifth of the radius, from 0 to 4: 0.5rem is 8 pixels and gives 2.
  return Math.min(4, Math.max(0, Math.round(pixels / 5)));
}
