import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { startLogFile } from "./log-file";

test("console lines reach a capped file without secrets", () => {
  const directory = mkdtempSync(join(tmpdir(), "riziro-log-"));
  const quiet = vi.spyOn(console, "info").mockImplementation(() => {});
  const stop = startLogFile(directory, { maximumBytes: 4096 });
  try {
    for (let index = 0; index < 200; index++) console.info("[测试] 第 %d 行 apiKey=secret-%d", index, index);
  } finally {
    stop();
    quiet.mockRestore();
  }
  const files = readdirSync(directory).sort();
  expect(files).toEqual(["riziro.log", "riziro.previous.log"]);
  for (const file of files) expect(statSync(join(directory, file)).size).toBeLessThanOrEqual(4096);
  const text = readFileSync(join(directory, "riziro.log"), "utf8");
  expect(text).toContain("[测试] 第 199 行");
  expect(text).not.toContain("secret-199");
  rmSync(directory, { recursive: true });
});

test("lines go on coming while the full file cannot be renamed, and it makes room as soon as it can", () => {
  const directory = mkdtempSync(join(tmpdir(), "riziro-log-"));
  const inTheWay = join(directory, "riziro.previous.log");
  mkdirSync(inTheWay);
  const quiet = vi.spyOn(console, "info").mockImplementation(() => {});
  const stop = startLogFile(directory, { maximumBytes: 4096 });
  const text = () => readFileSync(join(directory, "riziro.log"), "utf8");
  const write = (from: number, to: number) => {
    for (let index = from; index < to; index++) console.info("第 %d 行", index);
  };
  try {
    write(0, 120);
    expect([text().includes("第 0 行"), text().includes("第 119 行")]).toEqual([true, true]);
    write(120, 1000);
    expect([text().includes("第 999 行"), text().length < 2 * 4096 + 100]).toEqual([true, true]);
    rmSync(inTheWay, { recursive: true });
    write(1000, 1100);
    expect(readdirSync(directory).sort()).toEqual(["riziro.log", "riziro.previous.log"]);
    expect(statSync(join(directory, "riziro.log")).size).toBeLessThanOrEqual(4096);
  } finally {
    stop();
    quiet.mockRestore();
    rmSync(directory, { recursive: true });
  }
});
