/*
 * Overfills a record of 100 characters and checks that its snapshot holds the modes from the part
 * cut away, followed by whole lines.
 */
import { expect, test } from "vitest";
import { createOutputRecord } from "./output-record";

test("a record keeps the end of the output whole, and the modes that were set before it", () => {
  const record = createOutputRecord(100);
  expect(record.snapshot()).toEqual({ output: "", sequence: 0 });
  record.add({ sequence: 1, data: "\x1b[?1049h\x1b[?1;2004h\x1b[?25l\x1b[?25h" });
  const lines = Array.from({ length: 60 }, (_, number) => `line ${number}\r\n`);
  for (const [index, data] of lines.entries()) record.add({ sequence: index + 2, data });
  const { output, sequence } = record.snapshot();
  expect(sequence).toBe(61);
  const modes = "\x1b[?1049h\x1b[?1h\x1b[?2004h\x1b[?25h";
  expect(output.startsWith(modes)).toBe(true);
  const kept = output.slice(modes.length);
  // Half of 100 is 50, and the cut moves past at most nine characters of a line, so at least 41
  // remain.
  expect(kept.length).toBeGreaterThan(40);
  expect(lines.join("").endsWith(kept)).toBe(true);
  expect(kept).toMatch(/^line \d+\r\n/);
});
