/*
 * Bundles the small program that opens a global memory, lets it die at a chosen change to the
 * disk, and then opens the same directory in this process, where each starter file must read back
 * with its whole text.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildSync } from "esbuild";
import { expect, onTestFinished, test } from "vitest";
import { createGlobalMemory } from "../../src/main/agents/agent-setup/memory/global";
import { STARTER_FILES } from "../../src/main/agents/agent-setup/memory/global/starter-files";
import { hostBundle } from "../build/bundles.mjs";

test("a first memory that was cut off is whole at the next look", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-memory-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const program = join(folder, "program.mjs");
  buildSync({ ...hostBundle({ entry: "tools/torture/first-memory-program.ts" }), outfile: program, sourcemap: false });
  // Each count gets a directory of its own, so every death meets a first look. A count past the
  // program's last change would let it end with status 0, and the check of its end would fail.
  for (const afterCalls of [1, 2, 3, 6, 11]) {
    const directory = join(folder, String(afterCalls));
    const { status, signal } = spawnSync(process.execPath, [program, directory, String(afterCalls)], {
      env: { HOME: folder },
    });
    // Windows knows only a number of who has ended a process.
    expect(signal ?? status).toBe(process.platform === "win32" ? 1 : "SIGKILL");
    const memory = createGlobalMemory(directory);
    for (const [name, text] of Object.entries(STARTER_FILES)) expect((await memory.read(name)).content).toBe(text);
  }
});
