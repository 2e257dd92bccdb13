import { spawn, type ChildProcess } from "node:child_process";
import { join } from "node:path";
import { buildSync } from "esbuild";

const sources = join(import.meta.dirname, "..");

/**
 * Builds a script that may import from this package ("./files", "./root") into a file of the folder. Tests run it as
 * processes of its own, to kill them or to let them race.
 */
export function buildScript(folder: string, code: string): string {
  const outfile = join(folder, "script.mjs");
  buildSync({
    stdin: { contents: code, resolveDir: sources, loader: "ts" },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile,
  });
  return outfile;
}

export function runScript(script: string, args: string[] = []): ChildProcess {
  const home = join(script, "..");
  return spawn(process.execPath, [script, ...args], { env: { HOME: home }, stdio: ["ignore", "pipe", "inherit"] });
}
