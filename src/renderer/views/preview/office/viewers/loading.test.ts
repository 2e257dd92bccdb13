/*
 * Checks that the names of the parts in an archive alone decide which additional code `loadingFor`
 * puts into its options.
 */
import { zipSync } from "fflate";
import { expect, test } from "vitest";
import { loadingFor } from "./loading";

test.each([
  { part: "word/document.xml", needs: [] },
  { part: "xl/charts/chart1.xml", needs: ["threeD"] },
  { part: "ppt/charts/chartEx2.xml", needs: ["chartEx"] },
  { part: "word/media/image1.TIF", needs: ["tiff"] },
])("a document with $part is drawn with $needs", async ({ part, needs }) => {
  const bytes = zipSync({ "[Content_Types].xml": new Uint8Array(), [part]: new Uint8Array(10) });
  const options = await loadingFor(bytes.buffer);
  // Only these three names are compared; the options that every document gets are left out.
  expect(["threeD", "chartEx", "tiff"].filter((name) => name in options)).toEqual(needs);
});
