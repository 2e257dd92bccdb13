/*
 * Checks which slides an agent gets to see of an offered deck, and in which words it is refused.
 * `show` registers a fake deck for session "s", and `slidesOf` asks for pictures with a changed
 * request. The registry outlives a single test, so the deck is withdrawn after each one.
 */
import type { FilePreviewInspectionRequest } from "@riziro/shared/messages";
import { afterEach, expect, it } from "vitest";
import { capturePptxPreviewPages, offerShownDeck, type ShownDeck } from "./shown-decks";

const request: FilePreviewInspectionRequest = {
  requestId: "r",
  sessionId: "s",
  filePath: "/汇报.pptx",
  revision: "sha256:1",
  scope: "overview",
};
let withdraw = () => {};
afterEach(() => withdraw());

function show(slideCount: number, changes: Partial<ShownDeck> = {}): void {
  withdraw = offerShownDeck("s", {
    filePath: "/汇报.pptx",
    revision: "sha256:1",
    slideCount,
    currentSlide: () => 2,
    scale: () => 0.5,
    capture: async (slide) => `slide ${slide}`,
    ...changes,
  });
}

const slidesOf = async (changes: Partial<FilePreviewInspectionRequest>) => {
  const result = await capturePptxPreviewPages({ ...request, ...changes });
  return "images" in result && result.images.map(({ page }) => page);
};

// The overview takes first, middle and last without repeats: 10 slides give 1, ceil(10 / 2) = 5
// and 10, while 1 slide gives 1 three times, which becomes one.
it.each([
  [1, {}, [1]],
  [2, {}, [1, 2]],
  [10, {}, [1, 5, 10]],
  [3, { scope: "all" }, [1, 2, 3]],
  [81, { scope: "page", page: 81 }, [81]],
] as const)("of %i slides %o shows %o", async (count, changes, slides) => {
  show(count);
  expect(await slidesOf(changes)).toEqual(slides);
});

// A request for a page without a number counts as page 0, hence 0/3. In the last case each picture
// counts as 21,000,000 × 0.75 = 15,750,000 bytes, so the second brings 31,500,000 and passes the
// limit before the pictures are compared.
it.each([
  ["没有 ready", 3, { sessionId: "other" }, {}],
  ["不是请求文件", 3, { filePath: "/b.pptx" }, {}],
  ["请重新调用 open_file_preview", 3, { revision: "sha256:2" }, {}],
  ["未报告有效页数", 0, {}, {}],
  ["共 81 页", 81, { scope: "all" }, {}],
  ["超出范围：0/3", 3, { scope: "page" }, {}],
  ["超出范围：4/3", 3, { scope: "page", page: 4 }, {}],
  ["完全相同", 3, {}, { capture: () => Promise.resolve("white") }],
  ["31457280 字节上限", 3, {}, { capture: () => Promise.resolve("x".repeat(21_000_000)) }],
] satisfies [string, number, Partial<FilePreviewInspectionRequest>, Partial<ShownDeck>][])(
  "refuses with the words %s",
  async (words, count, changes, deck) => {
    show(count, deck);
    await expect(slidesOf(changes)).rejects.toThrow(words);
  },
);

it("is over when its viewer is gone, unless another one has taken its place", async () => {
  show(1);
  const first = withdraw;
  show(2);
  // The first deck's function finds another deck in its place and must leave that one alone.
  first();
  expect(await slidesOf({})).toEqual([1, 2]);
  withdraw();
  await expect(slidesOf({})).rejects.toThrow("没有 ready");
});
