import { build } from "esbuild";
import path from "node:path";
import { hostBundle } from "../../tools/build/bundles.mjs";
import { projectFolder } from "../../tools/setup/project.mjs";

/** Builds a host that a test wrote, beside the real one and in the same way. Returns its program file. */
export async function buildHost(entry: string): Promise<string> {
  const outputFile = path.join("dist/e2e", `${path.basename(entry, ".ts")}.js`);
  await build(hostBundle({ entry, outputFile }));
  return path.join(projectFolder, outputFile);
}
