/*
 * Sends made-up conversations through the context budget and checks which tool texts are cut and
 * which pictures shrink or go. `rounds` puts an assistant message before each tool result, so a
 * result forms a group of its own and its place decides its age. `sent` fits one list twice and
 * returns the tool contents of the second pass, which brings the caches kept between requests into
 * play.
 */
import type { ImageContent, ToolResultMessage } from "@earendil-works/pi-ai";
import { expect, test, vi } from "vitest";
import { createContextBudget, type ContextMessage } from ".";
import type { TranscodeImage } from "./images";
import { trimTextMiddle } from "./tool-results";

const text = (length: number, start = "") => ({ type: "text", text: start.padEnd(length, "x") }) as const;
const image = (length: number): ImageContent => ({ type: "image", data: "i".repeat(length), mimeType: "image/png" });
const rounds = (...contents: ToolResultMessage["content"][]) =>
  contents.flatMap((content, id) => [{ role: "assistant" }, { role: "toolResult", toolCallId: `c${id}`, content }]);

/**
 * Without `file` nothing can be put away, so a long old result is cut to 8,000 characters instead
 * of becoming a pointer.
 */
async function sent(messages: object[], transcode: TranscodeImage = async (given) => given, file?: string) {
  const before = structuredClone(messages);
  const fit = createContextBudget({ transcode, persist: async () => file });
  await fit(messages as ContextMessage[]);
  const fitted = await fit(messages as ContextMessage[]);
  expect(messages).toEqual(before);
  return fitted.flatMap((message) => (message.role === "toolResult" ? [message.content] : []));
}
const lengthsOf = (contents: ToolResultMessage["content"][]) =>
  contents.map(([block]) => (block!.type === "text" ? block!.text : block!.data).length);

test("a text loses its middle, and no character is cut in half", () => {
  // The marker takes 69 of the 8,000 characters; of the 7,931 left, 60 percent rounded down stay
  // in front and 3,173 at the end.
  expect(trimTextMiddle("a".repeat(5_000) + "z".repeat(5_000), 8_000)).toMatch(/^a{4758}\n\n.* 2000 .*\n\nz{3173}$/);
  // The single "a" shifts the surrogate pairs to odd offsets, so both cuts fall inside a pair.
  expect(trimTextMiddle(`a${"😀".repeat(5_000)}`, 8_000).isWellFormed()).toBe(true);
});

test.each([
  ["within the budget", [90_000, 90_000, 20_000], [90_000, 90_000, 20_000]],
  ["the newest two stay", [150_000, 150_000], [150_000, 150_000]],
  ["oldest first, until it is enough", [150_000, 30_000, 15_000, 15_000], [8_000, 30_000, 15_000, 15_000]],
])("old results: %s", async (_, given, expected) => {
  // The last row passes 200,000 only with its fourth result. Cutting the first leaves 68,000,
  // below the 100,000 aimed at, so the 30,000 stays whole.
  expect(lengthsOf(await sent(rounds(...given.map((length) => [text(length)]))))).toEqual(expected);
});

test("a pointer is never put away again", async () => {
  const pointer = text(150_000, "[Riziro context budget: 完整输出");
  // The one-character result at the end pushes the second out of the protected newest two.
  const [first, second] = await sent(
    rounds([pointer], [text(150_000)], [text(150_000)], [text(1)]),
    undefined,
    "/kept.txt",
  );
  expect([JSON.stringify(first).includes("/kept.txt"), JSON.stringify(second).includes("/kept.txt")]).toEqual([
    false,
    true,
  ]);
});

test("of seven pictures three stay, and each of those is encoded once", async () => {
  const transcode = vi.fn<TranscodeImage>(async () => ({ data: "small", mimeType: "" }));
  const pictures = (count: number) => Array.from({ length: count }, () => image(100));
  const [old, young, empty] = await sent(rounds(pictures(4), pictures(3), [image(0)]), transcode);
  expect(old).toEqual([{ type: "text", text: expect.stringMatching(/已省略较早的工具图片.*（4 张）$/) }]);
  expect(young).toEqual(Array(3).fill({ type: "image", data: "small", mimeType: "image/jpeg" }));
  expect(empty).toEqual([{ type: "text", text: expect.stringContaining("图像内容不可用") }]);
  // Four are dropped by number before any encoding, the empty one is skipped, and the second pass
  // finds the three in the cache.
  expect(transcode).toHaveBeenCalledTimes(3);
});

test("of eight slides that were just asked for none is missing", async () => {
  const slides = Array.from({ length: 8 }, () => image(100));
  expect((await sent(rounds([image(100)], slides))).map((content) => content.length)).toEqual([1, 8]);
  // The cut to three comes at the seventh slide; the eighth and the later picture then join,
  // leaving four slides and the note.
  expect((await sent(rounds(slides, [image(100)]))).map((content) => content.length)).toEqual([5, 1]);
});

test("what no provider would take is sent in a form that they do, or told in words", async () => {
  const narrower: TranscodeImage = async () => ({ data: "longer", mimeType: "image/png", wasResized: true });
  // Longer data is taken only because `wasResized` is set.
  expect(lengthsOf(await sent(rounds([image(3)]), narrower))).toEqual([6]);
  const [[broken]] = (await sent(rounds([image(3)]), async () => null)) as [[object]];
  expect(broken).toMatchObject({ type: "text", text: expect.stringContaining("已损坏") });
});

test("too much data: older pictures shrink, and go when that is not enough", async () => {
  const smaller: TranscodeImage = async (given, { maxSide }) => (maxSide < 1600 ? image(maxSide) : given);
  const large = (...megabytes: number[]) => rounds(...megabytes.map((size) => [image(size * 1e6)]));
  // 7,000,000 exceeds 6 MiB; shrinking the oldest gives 4,001,024, which fits, so nothing is
  // dropped.
  expect(lengthsOf(await sent(large(3, 2, 2), smaller))).toEqual([1024, 2e6, 2e6]);
  expect(lengthsOf(await sent(large(7), smaller))).toEqual([800]);
  // This transcoder gains nothing, so pictures go until at most 3 MiB is left.
  expect((await sent(large(3, 2, 2))).map(([block]) => block!.type)).toEqual(["text", "text", "image"]);
});
