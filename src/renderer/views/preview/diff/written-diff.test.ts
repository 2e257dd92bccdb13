// @vitest-environment node
import { parseDiffFromFile } from "@pierre/diffs";
import { expect, test } from "vitest";
import { writtenDiff } from "./written-diff";

test("a copied comparison has every line once, also those that are folded", () => {
  const lines = Array.from({ length: 30 }, (_, index) => `第 ${index} 行\n`);
  const changed = lines.with(3, "新的\n").toSpliced(20, 2);
  const [before, after] = [lines, changed].map((contents) => ({ name: "a.txt", contents: contents.join("") }));
  const written = writtenDiff(parseDiffFromFile(before!, after!)).split("\n");
  expect(written.filter((line) => !line.startsWith(" "))).toEqual(["-第 3 行", "+新的", "-第 20 行", "-第 21 行"]);
  // Without the added lines the old text must be left, in its order, folded lines included.
  expect(written.filter((line) => !line.startsWith("+")).map((line) => `${line.slice(1)}\n`)).toEqual(lines);
});
