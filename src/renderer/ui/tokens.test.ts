import { expect, test } from "vitest";
import tokens from "./tokens.css?raw";

/** Text on everything it may stand on, and marks that must be seen: the ratios of WCAG 2, level AA. */
const pairs: [string, string[], number][] = [
  ["foreground", ["background", "card", "popover", "muted"], 4.5],
  ["muted-foreground", ["background", "card", "popover", "muted"], 4.5],
  ["primary", ["background", "card", "popover"], 4.5],
  ["danger", ["background", "card", "popover"], 4.5],
  ["success", ["background", "card", "popover"], 4.5],
  ["warning", ["background", "card", "popover"], 4.5],
  ["primary-foreground", ["primary"], 4.5],
  ["danger-foreground", ["danger"], 4.5],
  ["outline", ["background", "card", "popover"], 3],
  ["ring", ["background", "card", "popover"], 3],
];

test.each([
  ["light", ":root {"],
  ["dark", ":root.dark {"],
])("everything can be read in the %s theme", (_, selector) => {
  const [block = ""] = tokens.slice(tokens.indexOf(selector)).split("}");
  const luminance = (name: string) => {
    const [, hue, saturation, lightness] = new RegExp(`--${name}: (\\d+) (\\d+)% (\\d+)%`).exec(block)!.map(Number);
    return luminanceOf(hue!, saturation! / 100, lightness! / 100);
  };
  const tooWeak = pairs.flatMap(([text, surfaces, least]) =>
    surfaces
      .map((surface) => ({ text, surface, ratio: contrast(luminance(text), luminance(surface)), least }))
      .filter(({ ratio }) => ratio < least),
  );
  expect(tooWeak).toEqual([]);
});

function contrast(a: number, b: number): number {
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05);
}

function luminanceOf(hue: number, saturation: number, lightness: number): number {
  const channel = (offset: number) => {
    const place = (offset + hue / 30) % 12;
    const value =
      lightness - saturation * Math.min(lightness, 1 - lightness) * Math.max(-1, Math.min(place - 3, 9 - place, 1));
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * channel(0) + 0.7152 * channel(8) + 0.0722 * channel(4);
}
