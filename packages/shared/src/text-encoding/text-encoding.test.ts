/*
 * Feeds encodingOfText buffers that hold zero bytes and pins which of them still count as UTF-8
 * text and which give undefined.
 */
import { expect, test } from "vitest";
import { encodingOfText } from ".";

const line = "2026-03-01 12:00:00 启动完成\n";

// Zeros count by runs: 5000 in a row are one, and a zero after each 33-byte line is one in 34
// bytes, below the limit of one in eight.
test.each([
  ["a log with one zero", `${line}\0${line}`, "utf-8"],
  ["a log after a power cut", `${line}${"\0".repeat(5000)}${line}`, "utf-8"],
  ["a log that was emptied while it was written", "\0".repeat(20_000) + line, "utf-8"],
  ["a program that writes the end of its strings too", `${line}\0`.repeat(500), "utf-8"],
  ["coloured output", `\x1b[31m${line}\x1b[0m\0`, "utf-8"],
  ["zeros alone", "\0".repeat(9000), undefined],
  ["text of two bytes a letter, without its mark", [...line].join("\0"), undefined],
  ["a program", `\x7fELF\x02\x01\x01\0${line.repeat(9)}`, undefined],
  ["an archive of texts", `${"a.txt".padEnd(257, "\0")}ustar\0${line.repeat(99)}`, undefined],
])("%s", (_, text, encoding) => {
  expect(encodingOfText(Buffer.from(text))).toBe(encoding);
});
