/*
 * Runs one scenario against each pair of flags and compares the files left on disk. A window
 * opened through createOpenAppWindow receives four console lines and one resize, and the records
 * parsed back from a temporary directory must match the table row.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, onTestFinished, test, vi } from "vitest";
import { createOpenAppWindow } from "./open-app-window";

/**
 * toMatchObject compares these arrays by length and order but ignores fields left out here, such
 * as timestamp. The second payload is not JSON, so it stays text, with the key redacted.
 */
const turn = { "agent-turn-debug.jsonl": [{ severity: "info", payload: { turn: 1 } }, { payload: "apiKey=***" }] };
const details = {
  "conversation-scroll-debug.jsonl": [{ sourceId: "timeline.tsx", line: 7, payload: { top: 40 } }],
  "window-geometry-debug.jsonl": [{ bounds: { width: 900 } }],
};

test.each([
  ["the program that people use", true, true, {}],
  ["development", false, false, turn],
  ["development with details", false, true, { ...turn, ...details }],
])("what %s keeps of a page's marks", async (_, isPackaged, isDetailed, expected) => {
  const directory = mkdtempSync(join(tmpdir(), "riziro-diagnostics-"));
  const info = vi.spyOn(console, "info").mockImplementation(() => {});
  // Registered before the window opens, so the spy and the directory go even when an expectation
  // fails.
  onTestFinished(() => {
    info.mockRestore();
    rmSync(directory, { recursive: true });
  });
  const desktop = createMemoryDesktop();
  await createOpenAppWindow({
    desktop,
    isPackaged,
    diagnostics: { directory, isDetailed },
    onOpened: () => {},
  })({});
  const window = desktop.windows.all()[0]!;
  for (const text of [
    '[AGENT-TURN-DEBUG] {"turn":1}',
    "[AGENT-TURN-DEBUG] apiKey=abc",
    '[CONVERSATION-SCROLL-DEBUG] {"top":40}',
    "anything else",
  ]) {
    window.emit("console", { level: "info", text, source: "timeline.tsx", line: 7 });
  }
  await window.setBounds({ x: 0, y: 0, width: 900, height: 700 });

  const recordsIn = (file: string) =>
    readFileSync(join(directory, file), "utf8")
      .trim()
      .split("\n")
      .map((line): unknown => JSON.parse(line));
  // Names are sorted, so the expected tables must list their files alphabetically.
  const files = readdirSync(directory).sort();
  expect(files).toEqual(Object.keys(expected));
  expect(Object.fromEntries(files.map((file) => [file, recordsIn(file)]))).toMatchObject(expected);
});
