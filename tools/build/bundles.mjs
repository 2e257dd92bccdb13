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

/**
 * The program in which the host has documents read. The libraries for PDF and JPEG XL load files from their folders; the
 * others are large and seldom needed, and would make every start of the program slower.
 */
export const documentReaderBundle = ({ outputFile = "dist/document-reader.js" } = {}) => ({
  ...hostBundle({ entry: "packages/documents/src/reader-program.ts", outputFile }),
  external: ["pdfjs-dist", "mammoth", "@e965/xlsx", "heic-decode", "ag-psd", "jxl-oxide-wasm"],
});

/** The program that ends the agents' processes when the host can no longer do it. */
export const processWatcherBundle = ({ outputFile = "dist/process-watcher.js" } = {}) =>
  hostBundle({ entry: "packages/agent-core/src/processes/watcher.ts", outputFile });

/** The program in which terminals run. The library for them brings binaries, and helpers beside its own files. */
export const terminalRuntimeBundle = ({ outputFile = "dist/terminal-runtime.js" } = {}) => ({
  ...hostBundle({ entry: "src/utility/terminal-runtime/index.ts", outputFile }),
  external: ["@lydell/node-pty"],
});

/** What runs in the thread of a workspace's shadow repository. */
export const shadowThreadBundle = ({ outputFile = "dist/shadow-thread.js" } = {}) =>
  hostBundle({ entry: "packages/storage/src/shadow-git/thread-program.ts", outputFile });

/** What the system starts of an installed release. It lies beside the versions, and chooses one. */
export const starterBundle = ({ outputFile = "dist/starter.mjs" } = {}) => ({
  ...hostBundle({ entry: "src/utility/starter/index.ts", outputFile }),
  sourcemap: false,
});

/** What runs in the threads that pack a backup. */
export const packingBundle = ({ outputFile = "dist/packing-thread.js" } = {}) =>
  hostBundle({ entry: "packages/storage/src/archives/packing-program.ts", outputFile });

/** What runs in the thread that looks at the folders of Skills. */
export const folderStateBundle = ({ outputFile = "dist/folder-state-thread.js" } = {}) =>
  hostBundle({ entry: "packages/storage/src/skills/folder-state-program.ts", outputFile });

/** A classic script, since it must have run before the first module of a page does. */
export const bridgeBundle = ({ outputFile = "dist/bridge.js" } = {}) =>
  pageScriptBundle({ entry: "src/bridge/index.ts", outputFile });

/** What the host takes along into pages of the web. */
export const pageVisitorBundle = ({ outputFile = "dist/page-visitor.js" } = {}) =>
  pageScriptBundle({ entry: "src/page-visitor/index.ts", outputFile });

/** What the host writes into every page of a plugin. */
export const pluginBridgeBundle = ({ outputFile = "dist/plugin-bridge.js" } = {}) =>
  pageScriptBundle({ entry: "src/plugin-bridge/index.ts", outputFile });

/** What the host writes into the page that draws a three-dimensional model. */
export const modelViewerBundle = ({ outputFile = "dist/model-viewer.js" } = {}) => ({
  ...pageScriptBundle({ entry: "src/model-viewer/index.ts", outputFile }),
  format: "esm",
});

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
