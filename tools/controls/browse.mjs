import path from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { chromium } from "playwright-core";
import { createServer } from "vite";
// By its path, because plain Node.js cannot read the package's TypeScript.
// eslint-disable-next-line riziro/import-direction
import { findBrowser } from "../../packages/desktop/src/chromium/browser/find-browser.mjs";
import { projectFolder } from "../setup/project.mjs";

/** Serves the page with all controls; edits show at once. */
export async function serveControls() {
  const server = await createServer({
    configFile: false,
    root: path.join(import.meta.dirname, "page"),
    cacheDir: path.join(projectFolder, "node_modules/.vite-controls"),
    plugins: [react(), tailwindcss()],
    // Found before the first visit, or the page would load a second time under the visitor's hands.
    optimizeDeps: { entries: ["main.tsx"] },
    server: { host: "127.0.0.1", port: 0, fs: { allow: [projectFolder] } },
    logLevel: "warn",
  });
  await server.listen();
  return { address: /** @type {string} */ (server.resolvedUrls?.local[0]), close: () => server.close() };
}

export const startBrowser = () => chromium.launch({ executablePath: findBrowser().path });
