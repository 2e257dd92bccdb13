/*
 * Draws a small window as SVG from a skin's tone and style sheet. It starts with the usual colours
 * of the tone, replaces those that the sheet sets as plain triples, and fills fixed shapes with
 * the result.
 */
import type { SkinInfo } from "@riziro/shared/messages";

/** As the themes have them; a skin names only what it changes. */
const usualColours = {
  light: {
    background: "45 31% 95%",
    card: "45 45% 99%",
    muted: "44 20% 90%",
    field: "0 0% 100%",
    foreground: "227 12% 16%",
    border: "43 16% 85%",
    primary: "219 56% 43%",
  },
  dark: {
    background: "225 11% 7%",
    card: "225 9% 11%",
    muted: "225 8% 18%",
    field: "225 8% 14%",
    foreground: "225 13% 90%",
    border: "225 8% 20%",
    primary: "220 60% 52%",
  },
};

/** The window in small, for a skin that brings no picture of itself. */
export function drawPreview(tone: SkinInfo["tone"], css: string): string {
  // A copy, because the loop below writes into it and the table is shared by all calls.
  const colours: Record<string, string> = { ...usualColours[tone] };
  // Only plain colours get into the drawing.
  for (const [, name, value] of css.matchAll(/--([a-z-]+):\s*([\d.]+ [\d.]+% [\d.]+%)\s*[;}]/g)) {
    // Names without a place in the drawing are passed over, and the last match wins. A value with
    // transparency such as `225 20% 12% / 0.82` does not match, so that colour keeps what it had.
    if (Object.hasOwn(colours, name!)) colours[name!] = value!;
  }
  const hsl = (name: string) => `hsl(${colours[name]})`;
  const line = (x: number, y: number, width: number) => `<rect x="${x}" y="${y}" width="${width}" height="6" rx="3"/>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 160">
<path fill="${hsl("background")}" d="M0 0h320v160H0z"/>
<path fill="${hsl("card")}" d="M84 18h236v142H84z"/>
<g fill="${hsl("foreground")}" opacity=".2">
${line(14, 20, 54)}${line(14, 36, 40)}${line(14, 52, 48)}${line(14, 68, 34)}
${line(106, 66, 150)}${line(106, 80, 128)}${line(106, 94, 96)}
</g>
<rect x="206" y="32" width="92" height="20" rx="7" fill="${hsl("muted")}"/>
<rect x="106" y="118" width="192" height="26" rx="8" fill="${hsl("field")}" stroke="${hsl("border")}"/>
<circle cx="284" cy="131" r="7" fill="${hsl("primary")}"/>
</svg>`;
}
