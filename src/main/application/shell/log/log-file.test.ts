import { mkdtempSync, readFileSync, readdirSync, rmSync, statSync } from "node:fs";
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
