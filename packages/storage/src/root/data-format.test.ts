/*
 * Walks one temporary root through three states: no mark, the current format, and a number one
 * higher. The first two must be readable; the last must throw.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DATA_FORMAT } from "@riziro/shared/releases";
import { expect, onTestFinished, test } from "vitest";
import { assertReadableData, markDataFormat } from "./data-format";

test("data that a newer version has taken over is refused; all other is marked as ours", () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-format-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const place = { dataFormatPath: join(folder, "data-format") };
  // With no file yet the format reads as 0, so a new root passes.
  assertReadableData(place);
  markDataFormat(place);
  assertReadableData(place);
  expect(readFileSync(place.dataFormatPath, "utf8")).toBe(`${DATA_FORMAT}\n`);
  writeFileSync(place.dataFormatPath, `${DATA_FORMAT + 1}\n`);
  expect(() => assertReadableData(place)).toThrow("由更新版本的 Riziro 保存");
});
