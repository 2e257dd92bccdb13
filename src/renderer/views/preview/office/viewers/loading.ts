import { math } from "@silurus/ooxml/math";

export const megabyte = 1024 * 1024;

/**
 * A worker of its own parses and draws each document, so that a large one leaves the window free. It unpacks no more
 * than this, whatever an archive says of itself, and fetches nothing.
 */
const loading = {
  mode: "worker",
  workerTimeoutMs: 60_000,
  cjkFallback: "sc",
  resourceLimits: {
    maxArchiveEntryBytes: 256 * megabyte,
    maxTotalInflatedBytes: 512 * megabyte,
    maxArchiveEntries: 10_000,
  },
  // Small: what sets formulas is fetched with the first one.
  math,
} as const;

/** How to load a document, with the code for those of its charts and pictures that few documents have. */
export async function loadingFor(bytes: ArrayBuffer) {
  const names = partNames(bytes);
  const [chartEx, threeD, tiff] = await Promise.all([
    /\/chartEx/i.test(names) ? import("@silurus/ooxml/chart-ex") : undefined,
    /\/chart\d*\.xml/i.test(names) ? import("@silurus/ooxml/three-d") : undefined,
    /\.tiff?/i.test(names) ? import("@silurus/ooxml/tiff") : undefined,
  ]);
  return { ...loading, ...chartEx, ...threeD, ...(tiff && { tiff: tiff.tiff }) };
}

/** An archive ends with a list of its parts. That there is more in this text does no harm. */
const partNames = (bytes: ArrayBuffer): string =>
  new TextDecoder("latin1").decode(new Uint8Array(bytes, Math.max(0, bytes.byteLength - 2 * megabyte)));

/** A document takes the bytes that it is loaded from away; a spare one may need them too. */
export const lend = (bytes: ArrayBuffer, { tiff }: { tiff?: unknown }): ArrayBuffer => (tiff ? bytes.slice(0) : bytes);

/**
 * A TIFF picture of a rare make takes its whole page along. Such pages are drawn by a second copy of the document,
 * which has no code for TIFF and shows a frame in place of these pictures.
 */
export function withSpare<Document extends { destroy(): void }, Details extends unknown[], Picture>(
  document: Document,
  drawerOf: (document: Document) => (...details: Details) => Promise<Picture>,
  loadSpare: () => Promise<Document>,
) {
  const draw = drawerOf(document);
  let spare: Promise<Document> | undefined;
  return {
    async draw(...details: Details): Promise<Picture> {
      try {
        return await draw(...details);
      } catch (error) {
        if ((error as { code?: unknown }).code !== "ooxml-tiff-decode") throw error;
        spare ??= loadSpare();
        return drawerOf(await spare)(...details);
      }
    },
    destroy() {
      document.destroy();
      spare?.then((loaded) => loaded.destroy()).catch(() => {}); // Whoever drew with it has been told.
    },
  };
}
