/*
 * Bundles a small program, runs it in a process of its own and compares the stacks it prints with
 * the places in its source.
 */
import { writeFileSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildSync } from "esbuild";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../tools/testing/remove-folder";
import { runProcess } from "@riziro/desktop/processes";

test("an error of a bundled program names the line that somebody wrote", async () => {
  const folder = await mkdtemp(join(tmpdir(), "riziro-stack-"));
  onTestFinished(() => removeFolder(folder));
  const source = join(folder, "source.ts");
  const module = JSON.stringify(join(import.meta.dirname, "source-places"));
  writeFileSync(
    source,
    `import { nameSourcesInStacks } from ${module};
     nameSourcesInStacks();
     function fail(): never {
       throw new TypeError("坏了");
     }
     try { fail(); } catch (error) { console.log((error as Error).stack); }
     try { JSON.parse("{"); } catch (error) { console.log((error as Error).stack); }`,
  );
  const outfile = join(folder, "bundle.mjs");
  // The source map lands beside the bundle as `bundle.mjs.map`, the name under which `readMap`
  // looks for it.
  buildSync({ entryPoints: [source], outfile, bundle: true, platform: "node", format: "esm", sourcemap: true });
  const { stdout } = await runProcess(process.execPath, [outfile]);
  expect(stdout).toContain(`TypeError: 坏了\n    at fail (${source}:4:14)\n    at ${source}:6:12\n`);
  // A frame without a file address keeps the words of the engine.
  expect(stdout).toMatch(/SyntaxError: .*\n {4}at JSON\.parse \(<anonymous>\)\n/);
  expect(stdout).not.toContain(pathToFileURL(outfile).href);
});
