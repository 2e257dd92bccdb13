import { rm } from "node:fs/promises";
import path from "node:path";
import { build as bundle } from "esbuild";
import { build as buildPages } from "vite";
import { projectFolder } from "../setup/project.mjs";
import { bundlesBesideHost, hostBundle, starterBundle } from "./bundles.mjs";
import { bundleLibraries } from "./libraries.mjs";
import { copyShippedFolders } from "./shipped-folders.mjs";
import { writeWindowlessNode } from "./windowless.mjs";

// Tests build too, in an environment that would bring the libraries' slower versions for development.
process.env.NODE_ENV = "production";

/** What the host imports later lies in files of its own, whose names change with their content. */
async function bundleHost() {
  const { outfile, ...options } = hostBundle();
  const outdir = path.dirname(outfile);
  await rm(outdir, { recursive: true, force: true });
  const { metafile } = await bundle({ ...options, outdir, splitting: true, metafile: true });
  await bundleLibraries(metafile, outdir);
}

const parts = await Promise.allSettled([
  bundleHost(),
  ...bundlesBesideHost().map((options) => bundle(options)),
  bundle(starterBundle()),
  copyShippedFolders("dist"),
  process.platform === "win32" && writeWindowlessNode(path.join(projectFolder, "dist/riziro.exe")),
  buildPages({ configFile: path.join(projectFolder, "vite.config.ts"), logLevel: "warn" }),
]);
for (const { reason } of parts.filter(({ status }) => status === "rejected")) {
  console.error(reason instanceof Error ? reason.message : reason);
  process.exitCode = 1;
}
