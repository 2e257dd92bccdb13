import { execFileSync } from "node:child_process";
import path from "node:path";
import { buildSync } from "esbuild";
import { hostBundle } from "../tools/build/bundles.mjs";

/**
 * Builds a program of this folder. Each call runs it in a new process, which remembers nothing and answers with the
 * milliseconds that it measured.
 */
export function prepareProgram(file: string, folder: string): (...args: string[]) => number[] {
  const outfile = path.join(folder, `${path.parse(file).name}.mjs`);
  buildSync({ ...hostBundle({ entry: `bench/${file}` }), outfile, sourcemap: false });
  return (...args) => {
    const answer = execFileSync(process.execPath, [outfile, ...args], {
      env: { HOME: folder },
      stdio: ["ignore", "pipe", "ignore"],
    });
    return JSON.parse(answer.toString().trim().split("\n").at(-1)!) as number[];
  };
}
