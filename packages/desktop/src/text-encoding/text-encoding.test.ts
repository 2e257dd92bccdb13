/*
 * Checks that an edited text keeps the encoding and the mark of its file, and the bytes of all
 * untouched signs.
 */
import { expect, test } from "vitest";
import { decodeText, encodeAsBefore } from ".";

const bytesOf = (hex: string) => Buffer.from(hex.replaceAll(" ", ""), "hex");

test.each([
  ["GBK of Windows, whose euro is one byte", "80 35 bc db", "80 36 bc db"],
  ["GB18030, whose euro is two", "a2 e3 35 bc db", "a2 e3 36 bc db"],
  ["UTF-16 with its mark", "ff fe ac 20 35 00 f7 4e", "ff fe ac 20 36 00 f7 4e"],
  ["UTF-8 with its mark", "ef bb bf e2 82 ac 35 e4 bb b7", "ef bb bf e2 82 ac 36 e4 bb b7"],
])("an edit leaves all other signs as they were: %s", async (_, before, after) => {
  const { text } = decodeText(bytesOf(before))!;
  expect(text).toBe("€5价");
  expect(await encodeAsBefore(bytesOf(before), text.replace("5", "6"))).toEqual(bytesOf(after));
});

// The single byte 80 speaks for GBK, but the emoji has no code there, so the encoder stays with
// GB18030.
test("a character that GBK does not have is kept all the same", async () => {
  const bytes = await encodeAsBefore(bytesOf("80 35 bc db"), "€6价😀");
  expect(decodeText(bytes)).toEqual({ text: "€6价😀", isWhole: true });
});
