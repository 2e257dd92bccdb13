import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, vi } from "vitest";

interface ProgramCall {
  name: string;
  args: string[];
  input: string;
}

/**
 * For tests: a PATH with nothing on it but the programs that the test puts there, each with a home of its own.
 * A program is a piece of JavaScript that sees `args`, `input` and `folder`, and records how it was called.
 */
export function useFakePrograms() {
  const state = { folder: "" };
  beforeEach(() => {
    state.folder = mkdtempSync(path.join(tmpdir(), "programs-"));
    mkdirSync(path.join(state.folder, "bin"));
    vi.stubEnv("PATH", path.join(state.folder, "bin"));
    vi.stubEnv("HOME", state.folder);
    vi.stubEnv("XDG_CONFIG_HOME", "");
    vi.stubEnv("XDG_CURRENT_DESKTOP", "");
    vi.stubEnv("DISPLAY", ":1");
    vi.stubEnv("WAYLAND_DISPLAY", "");
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(state.folder, { recursive: true, force: true });
  });
  const callsFile = () => path.join(state.folder, "calls");

  return {
    folder: () => state.folder,
    install(name: string, behaviour = ""): void {
      const file = path.join(state.folder, "bin", name);
      writeFileSync(
        file,
        `#!${process.execPath}
const fs = require("node:fs");
const folder = ${JSON.stringify(state.folder)};
const args = process.argv.slice(2);
const input = fs.readFileSync(0, "latin1");
fs.appendFileSync(${JSON.stringify(callsFile())}, JSON.stringify({ name: ${JSON.stringify(name)}, args, input }) + "\\n");
${behaviour}`,
      );
      chmodSync(file, 0o755);
    },
    calls(): ProgramCall[] {
      if (!existsSync(callsFile())) return [];
      return readFileSync(callsFile(), "utf8")
        .trim()
        .split("\n")
        .map((line) => {
          const call = JSON.parse(line) as ProgramCall;
          return { ...call, input: Buffer.from(call.input, "latin1").toString("utf8") };
        });
    },
  };
}
