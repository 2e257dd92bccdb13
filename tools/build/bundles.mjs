/** How the host and the bridge are bundled, for the build, for development and for tests with a host of their own. */
import path from "node:path";
import { projectFolder } from "../setup/project.mjs";

const inProject = (place) => path.join(projectFolder, place);

/**
 * Code for Node.js in one file. Libraries that bring files of their own (binaries, workers) must stay outside.
 * @returns {import("esbuild").BuildOptions}
 */
export const hostBundle = ({ entry = "src/main/index.ts", outputFile = "dist/main/index.js" } = {}) => ({
  entryPoints: [inProject(entry)],
  outfile: inProject(outputFile),
  bundle: true,
  platform: "node",
  target: "node22",
  format: "esm",
  // All that is in the file and its map is read before the window opens; the network, notices and agents are
  // needed later, and the agents' libraries find files beside their own. Bundled, yaml would lose its names.
  external: [
    "undici",
    "socks",
    "dbus-native",
    "yaml",
    "@vscode/ripgrep",
    "@anthropic-ai/*",
    "@earendil-works/*",
    "@modelcontextprotocol/*",
  ],
  // An `import` reads every export, and one of these loads the whole client of Node.js.
  alias: { "node:http": inProject("tools/build/node-http.cjs") },
  loader: { ".md": "text", ".html": "text" },
  // A start reads all of it.
  minifyWhitespace: true,
  sourcemap: true,
  sourcesContent: false,
  legalComments: "none",
  logLevel: "warning",
  // Libraries in the older module form ask for `require`, which a module does not have by itself.
  banner: { js: `const require = process.getBuiltinModule("node:module").createRequire(import.meta.url);` },
});

/** What the system starts of an installed release. It lies beside the versions, and chooses one. */
export const starterBundle = ({ outputFile = "dist/starter.mjs" } = {}) => ({
  ...hostBundle({ entry: "src/utility/starter/index.ts", outputFile }),
  sourcemap: false,
});

/** What the host takes along into pages of the web. */
export const pageVisitorBundle = ({ outputFile = "dist/page-visitor.js" } = {}) =>
  pageScriptBundle({ entry: "src/page-visitor/index.ts", outputFile });

/** What lies beside the host's own folder: programs and threads that it starts, and scripts that it hands to pages. */
export function bundlesBesideHost(folder = "dist") {
  const program = (name, entry) => hostBundle({ entry, outputFile: `${folder}/${name}.js` });
  const script = (name, entry) => pageScriptBundle({ entry, outputFile: `${folder}/${name}.js` });
  return [
    {
      ...program("document-reader", "packages/documents/src/reader-program.ts"),
      // The libraries for PDF and JPEG XL load files from their folders; the others are large and seldom needed.
      external: ["pdfjs-dist", "mammoth", "@e965/xlsx", "heic-decode", "ag-psd", "jxl-oxide-wasm"],
    },
    {
      ...program("terminal-runtime", "src/utility/terminal-runtime/index.ts"),
      // The library for terminals brings binaries, and helpers beside its own files.
      external: ["@lydell/node-pty"],
    },
    program("process-watcher", "packages/agent-core/src/processes/watcher.ts"),
    program("shadow-thread", "packages/storage/src/shadow-git/thread-program.ts"),
    program("packing-thread", "packages/storage/src/archives/packing-program.ts"),
    program("folder-state-thread", "packages/storage/src/skills/folder-state-program.ts"),
    // A classic script, since it must have run before the first module of a page does.
    script("bridge", "src/bridge/index.ts"),
    pageVisitorBundle({ outputFile: `${folder}/page-visitor.js` }),
    script("plugin-bridge", "src/plugin-bridge/index.ts"),
    { ...script("model-viewer", "src/model-viewer/index.ts"), format: "esm" },
  ];
}

/** @returns {import("esbuild").BuildOptions} */
const pageScriptBundle = ({ entry, outputFile }) => ({
  entryPoints: [inProject(entry)],
  outfile: inProject(outputFile),
  bundle: true,
  platform: "browser",
  target: "chrome120",
  format: "iife",
  minify: true,
  logLevel: "warning",
});
