/*
 * Checks the three written forms of a size around the borders between units.
 */
import { expect, test } from "vitest";
import { sizeText } from "./size-text";

// One byte below a megabyte, only the exact form would read "1024.0", so it alone moves up.
test.each([
  [0, "0 KB", "0 B", "0 B"],
  [1023, "1 KB", "1023 B", "1023 B"],
  [1536, "2 KB", "1.5 KB", "1.5 KB"],
  [10_240, "10 KB", "10.0 KB", "10 KB"],
  [1024 ** 2 - 1, "1024 KB", "1.0 MB", "1024 KB"],
  [1024 ** 2, "1.0 MB", "1.0 MB", "1.0 MB"],
  [1024 ** 3 - 1, "1.00 GB", "1.00 GB", "1024 MB"],
  [1.5 * 1024 ** 4, "1.50 TB", "1.50 TB", "1.5 TB"],
])("%d bytes", (bytes, usual, exact, short) =>
  expect([sizeText(bytes), sizeText(bytes, "exact"), sizeText(bytes, "short")]).toEqual([usual, exact, short]),
);
