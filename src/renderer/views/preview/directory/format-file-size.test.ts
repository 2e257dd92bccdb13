/*
 * Pins the edges: missing and negative sizes, the last plain byte count, and decimals below ten.
 */
import { expect, test } from "vitest";
import { formatFileSize } from "./format-file-size";

test.each([
  [undefined, ""],
  [-1, ""],
  [0, "0 B"],
  [1023, "1023 B"],
  [1536, "1.5 KB"],
  [10240, "10 KB"],
  [1073741824, "1.0 GB"],
])("%s bytes are %j", (bytes, text) => {
  expect(formatFileSize(bytes)).toBe(text);
});
