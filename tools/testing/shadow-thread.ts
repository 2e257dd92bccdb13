import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { build } from "esbuild";

/** For tests, which run from the sources: builds the program of a repository's thread into the folder. */
export async function buildShadowThread(folder: string): Promise<string> {
  const outfile = join(folder, "shadow-thread.mjs");
  const entry = join(import.meta.dirname, "../../packages/storage/src/shadow-git/thread-program.ts");
  // On Windows it looks for a library of the project's.
  const define = { "import.meta.url": JSON.stringify(pathToFileURL(entry)) };
  await build({ entryPoints: [entry], outfile, bundle: true, platform: "node", format: "esm", define });
  return outfile;
}
