/**
 * The agents' libraries are thousands of small files, and the first turn after a start waits until all are loaded. Those
 * that the host imports are put together into a few larger ones here, in a `node_modules` beside the host: Node.js looks
 * there first. What a library finds beside its own files, it goes on finding in the project's `node_modules`.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { build as bundle } from "esbuild";
import { projectFolder } from "../setup/project.mjs";

const ofAgents = /^(@(?:anthropic-ai|earendil-works|modelcontextprotocol)\/[^/]+)(\/.+)?$/;
/** Of these only a part is used. */
const ownEntries = { "@earendil-works/pi-coding-agent": "packages/agent-provider-pi/src/library/used.ts" };

/** The host stands still while a file is compiled and run, so the largest is divided at these. */
const divisions = ["core/model-config", "core/session-manager", "core/tools/index", "modes/interactive/theme/theme"];

/** @param {import("esbuild").Metafile} host */
export async function bundleLibraries(host, hostFolder) {
  const folder = path.join(hostFolder, "node_modules");
  const imports = Object.values(host.outputs).flatMap((output) => output.imports);
  const names = new Set(imports.filter(({ external }) => external).map((each) => each.path));
  const entryPoints = {};
  const exportsOf = {};
  for (const name of names) {
    const [, library, part = ""] = ofAgents.exec(name) ?? [];
    if (!library) continue;
    const file = `index${part.replaceAll("/", "-")}`;
    entryPoints[`${library}/${file}`] = ownEntries[name] ?? name;
    (exportsOf[library] ??= {})[`.${part}`] = `./${file}.mjs`;
  }
  for (const [library, exports] of Object.entries(exportsOf)) {
    await mkdir(path.join(folder, library), { recursive: true });
    await writeFile(path.join(folder, library, "package.json"), JSON.stringify({ name: library, exports }));
  }
  for (const module of divisions) {
    entryPoints[`@shared/parts/${path.basename(module)}`] =
      `./node_modules/@earendil-works/pi-coding-agent/dist/${module}.js`;
  }
  await bundle({
    absWorkingDir: projectFolder,
    entryPoints,
    outdir: folder,
    outExtension: { ".js": ".mjs" },
    // As deep as the others, see `placeOf`.
    chunkNames: "@shared/parts/[hash]",
    bundle: true,
    splitting: true,
    platform: "node",
    target: "node22",
    format: "esm",
    minifyWhitespace: true,
    keepNames: true,
    legalComments: "none",
    logLevel: "warning",
    banner: { js: `const require = process.getBuiltinModule("node:module").createRequire(import.meta.url);` },
    plugins: [inTheirPlaces],
  });
}

/** From each file of the bundle. */
const placeOf = (file) => `../../../../../${path.relative(projectFolder, file).replaceAll(path.sep, "/")}`;

/** @type {import("esbuild").Plugin} */
const inTheirPlaces = {
  name: "in-their-places",
  setup(build) {
    const ofTerminalAgent = /@earendil-works[\\/]pi-(coding-agent|tui)[\\/]/;
    build.onResolve({ filter: /./ }, async ({ path: name, pluginData, ...from }) => {
      if (pluginData === inTheirPlaces || !ofTerminalAgent.test(from.importer)) return undefined;
      const found = await build.resolve(name, { ...from, pluginData: inTheirPlaces });
      // Extensions, the compiler for them, decoders of images: each has files of its own.
      if (from.kind === "dynamic-import" && !found.external) return { path: placeOf(found.path), external: true };
      // The terminal agent does not say so, but its modules do nothing by themselves.
      return { ...found, sideEffects: !ofTerminalAgent.test(found.path) && found.sideEffects };
    });
    build.onLoad({ filter: /\.m?js$/ }, async ({ path: file }) => {
      const code = await readFile(file, "utf8");
      if (!code.includes("import.meta.url")) return undefined;
      return { contents: code.replaceAll("import.meta.url", `new URL("${placeOf(file)}", import.meta.url).href`) };
    });
    // As code, the thousands of models would take three times as long.
    build.onLoad({ filter: /pi-ai[\\/]dist[\\/]providers[\\/]data[\\/].*\.json$/ }, async ({ path: file }) => {
      const data = JSON.stringify(JSON.parse(await readFile(file, "utf8")));
      return { contents: `export default JSON.parse(${JSON.stringify(data)});` };
    });
  },
};
