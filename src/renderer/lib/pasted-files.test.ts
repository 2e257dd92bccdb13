/*
 * Checks which clipboards yield files: the picture beside copied cells is dropped, the others are
 * kept.
 */
import { expect, test } from "vitest";
import { pastedFiles } from "./pasted-files";

test.each([
  ["cells bring only their text", "<table><tr><td>1</td></tr></table>", "1", 0],
  ["a picture from a page is pasted", '<img src="a.png">', "", 1],
  ["a copied file is pasted", "", "/home/a.png", 1],
])("%s", (_, html, text, count) => {
  // An array will do, as the files are only spread.
  const files = [new File([], "image.png")] as unknown as FileList;
  expect(pastedFiles({ files, getData: (type) => (type === "text/html" ? html : text) })).toHaveLength(count);
});
