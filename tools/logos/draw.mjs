/**
 * Draws the pictures in `shipped/riziro-logos`, which people give to their bots: `node tools/logos/draw.mjs`. Each is the
 * application's icon in other colours. Needs the browser that the end-to-end tests use.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { startBrowser } from "../controls/browse.mjs";

const SIZE = 256;
/**
 * This and LETTER must be spelled as in `icon.svg`. A colour that is not found there is left as it
 * is, without an error.
 */
const GROUND = "#23252c";
const LETTER = "#f6f4ee";
/**
 * Edge of the coarse drawing for pixelated looks: 256 / 20 makes each block about 13 pixels wide.
 */
const PIXELS = 20;
/**
 * Resolves from the folder two levels above this one, so the script can be started from any
 * directory.
 */
const at = (path) => fileURLToPath(new URL(`../../${path}`, import.meta.url));
const icon = readFileSync(at("src/renderer/icon.svg"), "utf8");

/**
 * Give at least two colours, since the stops are spaced by their number less one. "#ground" is the
 * id that `drawingOf` defines.
 */
const gradient = (...colours) => ({ ground: "url(#ground)", colours });
/**
 * Each key becomes part of a file name, so renaming one leaves the old picture in place beside the
 * new.
 */
const looks = {
  black: { ground: "#111111", letter: "#ffffff" },
  white: { ground: "#ffffff", letter: "#111111" },
  blue: { ground: "#17366f", letter: "#ffffff" },
  purple: { ground: "#3f1f73", letter: "#f6efff" },
  gradient: { ...gradient("#2f6be0", "#8a3ffc"), letter: "#ffffff" },
  transparent: { ground: "none", letter: "#2f55a4" },
  coral: { ground: "#ff6f61", letter: "#ffffff" },
  "veri-peri": { ground: "#6667ab", letter: "#ffffff" },
  "viva-magenta": { ground: "#bb2649", letter: "#ffffff" },
  "mocha-mousse": { ground: "#a47764", letter: "#fffaf5" },
  emerald: { ground: "#009473", letter: "#ffffff" },
  "8bit": { ground: "#1a1a2e", letter: "#7dff8a", isPixelated: true },
  cyberpunk: { ...gradient("#0d0221", "#2b0a4f"), letter: "#ff2bd6", glow: "#00f0ff" },
  futuristic: { ...gradient("#2b2d31", "#8d939c", "#4a4a4a"), letter: "#f4f8ff", glow: "#ffffff" },
};

/**
 * Recolours the icon by replacing text, and each `replace` changes the first match only. The
 * definitions are put in before the first `<rect`, so a gradient or glow colour spelled like
 * GROUND or LETTER could be hit in their place.
 */
function drawingOf({ ground, letter, colours = [], glow }) {
  // Three colours get the offsets 0, 0.5 and 1. Plain looks have no stops, and nothing refers to
  // their empty gradient.
  const stops = colours.map(
    (colour, place) => `<stop offset="${place / (colours.length - 1)}" stop-color="${colour}"/>`,
  );
  const shadow = `<feDropShadow dx="0" dy="0" stdDeviation="1.6" flood-color="${glow}"/>`;
  const definitions = [
    `<linearGradient id="ground" x1="0" y1="0" x2="1" y2="1">${stops.join("")}</linearGradient>`,
    glow ? `<filter id="glow" x="-50%" y="-50%" width="200%" height="200%">${shadow}</filter>` : "",
  ];
  return icon
    .replace("<rect", `<defs>${definitions.join("")}</defs><rect`)
    .replace("<g ", glow ? '<g filter="url(#glow)" ' : "<g ")
    .replace(GROUND, ground)
    .replace(LETTER, letter);
}

const browser = await startBrowser();
try {
  const page = await browser.newPage({ viewport: { width: SIZE, height: SIZE } });
  for (const [name, look] of Object.entries(looks)) {
    // This function runs in the browser and can't see the module's names, so all it needs comes in
    // through the argument.
    const png = await page.evaluate(
      async ({ svg, size, pixels }) => {
        const image = new globalThis.Image();
        image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
        // Without this wait the canvas could be drawn before the image is ready.
        await image.decode();
        const draw = (source, width) => {
          const canvas = new globalThis.OffscreenCanvas(width, width);
          const context = canvas.getContext("2d");
          context.imageSmoothingEnabled = pixels === null;
          context.drawImage(source, 0, 0, width, width);
          return canvas;
        };
        // A pixelated look is first shrunk to 20 × 20, then enlarged without smoothing, which
        // leaves hard blocks.
        const drawn = draw(pixels === null ? image : draw(image, pixels), size);
        const blob = await drawn.convertToBlob({ type: "image/png" });
        // Goes back as plain numbers because the result is serialised on its way to Node.
        return [...new Uint8Array(await blob.arrayBuffer())];
      },
      { svg: drawingOf(look), size: SIZE, pixels: look.isPixelated ? PIXELS : null },
    );
    writeFileSync(at(`shipped/riziro-logos/riziro-${name}.png`), Uint8Array.from(png));
  }
} finally {
  await browser.close();
}
