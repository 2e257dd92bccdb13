/*
 * Checks that texts and marks stand out enough in each look. Stylesheets are read as raw text and
 * parsed into maps, with dark laid over light and each skin over one of the two. For each map the
 * test converts the listed pairs to RGB and compares their contrast with the least ratio allowed.
 */
import { expect, test } from "vitest";
import tokens from "./tokens.css?raw";

type Colour = [red: number, green: number, blue: number];

/** Text on everything it may stand on, and marks that must be seen: the ratios of WCAG 2, level AA. */
const pairs: [string, string[], number][] = [
  ["foreground", ["background", "card", "popover", "muted", "field", "thumb"], 4.5],
  ["muted-foreground", ["background", "card", "popover", "muted", "field"], 4.5],
  ["text-primary", ["background", "card", "popover"], 4.5],
  ["text-danger", ["background", "card", "popover"], 4.5],
  ["success", ["background", "card", "popover"], 4.5],
  ["warning", ["background", "card", "popover"], 4.5],
  ["popover", ["lane-0", "lane-1", "lane-2", "lane-3", "lane-4"], 4.5],
  ["primary-foreground", ["primary"], 4.5],
  ["danger-foreground", ["danger"], 4.5],
  ["tooltip-foreground", ["tooltip"], 4.5],
  ["primary", ["background", "card"], 3],
  ["outline", ["background", "card", "popover"], 3],
  ["ring", ["background", "card", "popover"], 3],
];

/** The values of one block; those of a later one take their place. */
function valuesIn(css: string): Map<string, string> {
  return new Map([...css.matchAll(/--([\w-]+):\s*([^;]+);/g)].map(([, name, value]) => [name!, value!]));
}
/**
 * Ends at the first closing brace, so the block must hold no nested one.
 */
const blockOf = (selector: string) => tokens.slice(tokens.indexOf(selector)).split("}")[0]!;
const light = valuesIn(blockOf(":root {"));
const dark = new Map([...light, ...valuesIn(blockOf(":root.dark {"))]);

/**
 * A look is named by the folder that holds skin.css. One ending in "-dark" starts from the dark
 * values, any other from the light, so a skin need only state what it changes.
 */
const skins = Object.entries(
  import.meta.glob<string>("../../../shipped/skins/*/*/skin.css", { query: "?raw", import: "default", eager: true }),
).map(([path, css]): [string, Map<string, string>] => [
  path.split("/").at(-2)!,
  new Map([...(path.includes("-dark/") ? dark : light), ...valuesIn(css)]),
]);

test.each([["light", light], ["dark", dark], ...skins] as const)(
  "everything can be read in the look %s",
  (_, values) => {
    const tint = parseFloat(values.get("text-tint")!) / 100;

    function colour(name: string): Colour {
      // A `text-` colour is mixed, not looked up: with a tint of 80%, text-primary is 0.8 of
      // primary and 0.2 of foreground.
      const [, fill] = /^text-(.+)/.exec(name) ?? [];
      if (fill) return mix(colour(fill), colour("foreground"), tint);
      // "210 40% 98%" becomes 210, 0.4 and 0.98. A name without a value throws here and so fails
      // the test.
      const [hue, saturation, lightness] = values.get(name)!.split(" ").map(parseFloat);
      return rgb(hue!, saturation! / 100, lightness! / 100);
    }
    const tooWeak = pairs.flatMap(([text, surfaces, least]) =>
      surfaces
        .map((surface) => ({ text, surface, ratio: contrast(colour(text), colour(surface)), least }))
        .filter(({ ratio }) => ratio < least),
    );
    expect(tooWeak).toEqual([]);
  },
);

function mix(a: Colour, b: Colour, share: number): Colour {
  return a.map((value, index) => value * share + b[index]! * (1 - share)) as Colour;
}

/**
 * Sorting makes the order of the arguments irrelevant; black and white give 1.05 / 0.05 = 21.
 */
function contrast(a: Colour, b: Colour): number {
  const [darker, lighter] = [luminance(a), luminance(b)].sort((one, other) => one - other);
  return (lighter! + 0.05) / (darker! + 0.05);
}

/**
 * Channels run from 0 to 1 and must be made linear before they are weighted.
 */
function luminance(colour: Colour): number {
  const [red, green, blue] = colour.map((value) =>
    value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4,
  );
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

/**
 * Hue is in degrees, the others from 0 to 1. For 0, 1 and 0.5, red has place 0 and gets 0.5 + 0.5
 * = 1, while green and blue, at 8 and 4, get 0.5 - 0.5 = 0.
 */
function rgb(hue: number, saturation: number, lightness: number): Colour {
  const channel = (offset: number) => {
    const place = (offset + hue / 30) % 12;
    return (
      lightness - saturation * Math.min(lightness, 1 - lightness) * Math.max(-1, Math.min(place - 3, 9 - place, 1))
    );
  };
  return [channel(0), channel(8), channel(4)];
}
