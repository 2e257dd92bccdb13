/*
 * Reads texts through a fake document while a second one takes its place, one page of which fails.
 * The failing page has to yield an empty text, and a reading begun on the former document must not
 * disturb the later one.
 */
import type { PDFDocumentProxy } from "pdfjs-dist";
import type { EventBus, PDFLinkService } from "pdfjs-dist/web/pdf_viewer.mjs";
import { expect, test } from "vitest";
import { createPageTexts } from "./page-texts";

/** Null is a damaged page. */
const pdfWith = (...pages: (string | null)[]) =>
  ({
    numPages: pages.length,
    // Without notes each page yields exactly one part.
    getAnnotationsByType: async () => null,
    async getPage(number: number) {
      const str = pages[number - 1];
      if (str === null) throw new Error("wrong type of object");
      return { getTextContent: async () => ({ items: [{ str, hasEOL: false }] }) };
    },
  }) as unknown as PDFDocumentProxy;

test("a damaged page keeps nobody from the others, and no text of a former document comes among them", async () => {
  const eventBus = { on() {}, dispatch() {} } as unknown as EventBus;
  const { text, setDocument } = createPageTexts(document.body, eventBus, { page: 1 } as PDFLinkService);
  setDocument(pdfWith("旧一", "旧二", "旧三"));
  const before = (text.read() as AsyncIterable<string>)[Symbol.asyncIterator]();
  await before.next();
  setDocument(pdfWith("新一", null, "新三"));
  const now = (text.read() as AsyncIterable<string>)[Symbol.asyncIterator]();
  const first = await now.next();
  // The old reading is run to its end after the new one has begun: if both wrote to the same
  // lists, its late pages would land there now.
  while (!(await before.next()).done);
  expect([first.value, (await now.next()).value, (await now.next()).value]).toEqual(["新一", "", "新三"]);
});
