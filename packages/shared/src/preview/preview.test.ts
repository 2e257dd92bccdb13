/*
 * Checks the catalog of extensions, the look-up of a path in it and the filter for theme colours,
 * all through the folder's index.
 */
import { expect, it } from "vitest";
import { acceptViewerThemeTokens, DEFAULT_CAPABILITY, getPreviewCapability, PREVIEW_CATALOG } from ".";

it("lists every extension once, in the order of its rows", () => {
  const extensions = PREVIEW_CATALOG.map(({ ext }) => ext);
  // As many distinct extensions as entries: a row that repeats one adds nothing, but a new ending
  // changes both numbers.
  expect(new Set(extensions).size).toBe(197);
  expect([extensions.length, extensions[0], extensions.at(-1)]).toEqual([197, ".md", ".gltf"]);
  expect([...PREVIEW_CATALOG, DEFAULT_CAPABILITY].every(Object.isFrozen)).toBe(true);
  expect(PREVIEW_CATALOG.filter(({ editable }) => editable).map(({ ext }) => ext)).toEqual([".txt", ".text", ".log"]);
});

// "/v1.pdf/Makefile" guards against taking a folder's dot for the extension, "a.constructor"
// against finding what plain objects inherit.
it.each([
  ["/a/REPORT.DOCX", { ext: ".docx", kind: "document", human: "docx-ooxml", agentOpen: true }],
  ["演示.pptx", { agentInspect: null, hostReadyReceipt: true }],
  ["a.tar.gz", { human: "none", agentOpen: false, fidelity: "none", reason: expect.stringContaining("没有可用") }],
  ["C:\\旧\\a.doc", { longTailCapable: true, fidelity: "degraded", reason: expect.stringContaining("旧版") }],
  [".env", { ext: ".env", kind: "text" }],
  ["/v1.pdf/Makefile", DEFAULT_CAPABILITY],
  ["notes.xyz", DEFAULT_CAPABILITY],
  ["a.constructor", DEFAULT_CAPABILITY],
  ["", DEFAULT_CAPABILITY],
])("%s", (path, expected) => {
  expect(getPreviewCapability(path)).toMatchObject(expected);
});

it("takes colours for the viewer and nothing else", () => {
  const accepted = { background: "225 11% 7%", border: "#fff", ring: "219 70% 52% / 0.5" };
  // Each fails for its own reason: text that is no colour, a number, and a good colour under an
  // unlisted name.
  const refused = { foreground: "red; background: url(//example.com)", muted: 3, sans: "0 0% 0%" };
  expect(acceptViewerThemeTokens({ ...accepted, ...refused })).toEqual(accepted);
  expect(acceptViewerThemeTokens(null)).toEqual({});
});
