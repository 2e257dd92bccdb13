import { resolve } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin, type Rolldown } from "vite";
import { WebSocket } from "ws";
import project from "./package.json" with { type: "json" };

/** Where the development server listens; the host looks for it at the same place. */
const port = Number(process.env.RIZIRO_PAGE_SERVER_PORT) || 5199;
const updatePath = "/@page-updates";

export default defineConfig({
  root: resolve(import.meta.dirname, "src/renderer"),
  publicDir: false,
  plugins: [react(), tailwindcss(), updatesOverHttp(), correctedDocuments()],
  // Marks the scripts of the document. The host puts a fresh nonce in its place whenever it serves the document.
  html: { cspNonce: "page" },
  define: { __VERSION__: JSON.stringify(project.version) },
  build: {
    outDir: resolve(import.meta.dirname, "dist/renderer"),
    emptyOutDir: true,
    target: "chrome120",
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: ["index", "viewer"].map((page) => resolve(import.meta.dirname, `src/renderer/${page}.html`)),
      output: {
        codeSplitting: { groups: [{ name: startChunk, tags: ["$initial"] }] },
        // Compression moves a hook into the only component that uses it. What the hook remembers then holds on to all that
        // the component was given at that time, such as the whole results of a long turn.
        minify: { compress: false },
      },
    },
  },
  // A worker loads its parts when it needs them, as a page does.
  worker: { format: "es" },
  server: { host: "127.0.0.1", port, strictPort: true },
});

/**
 * What the main page needs at first comes in three files. Left alone it would be some hundred and forty, as many parts that
 * load later share pieces of it. The viewer needs one of them at once and one when it has prepared for it, never the third.
 */
function startChunk(id: string, graph: Rolldown.ChunkingContext): string | undefined {
  // These run as soon as they are loaded.
  if (/\.html$|\/renderer\/(main|viewer)\.tsx$/.test(id)) return undefined;
  viewer ??= {
    atOnce: reachable(viewerEntry, (module) => graph.getModuleInfo(module)?.importedIds),
    ever: reachable(viewerEntry, (module) => {
      const { importedIds = [], dynamicallyImportedIds = [] } = graph.getModuleInfo(module) ?? {};
      return [...importedIds, ...dynamicallyImportedIds];
    }),
  };
  return viewer.atOnce.has(id) ? "common" : viewer.ever.has(id) ? "files" : "main";
}

let viewer: Record<"atOnce" | "ever", Set<string>> | undefined;
const viewerEntry = resolve(import.meta.dirname, "src/renderer/viewer.tsx");

function reachable(start: string, next: (id: string) => readonly string[] | undefined): Set<string> {
  const found = new Set([start]);
  for (const id of found) next(id)?.forEach((other) => found.add(other));
  return found;
}

/**
 * The window's browser reaches nothing but the host, and the host passes on plain page requests. So the updates of
 * the development server travel as a stream of events instead of its own WebSocket.
 */
function updatesOverHttp(): Plugin {
  return {
    name: "riziro:updates-over-http",
    apply: "serve",
    configureServer(server) {
      server.middlewares.use(updatePath, (_request, response) => {
        response.writeHead(200, { "Content-Type": "text/event-stream", "Cache-Control": "no-store" });
        const updates = new WebSocket(`ws://127.0.0.1:${port}`, "vite-hmr");
        updates.on("message", (update) => response.write(`data: ${String(update)}\n\n`));
        updates.on("error", () => response.end());
        response.on("close", () => updates.close());
      });
    },
    transform(code, id) {
      if (!id.endsWith("/vite/dist/client/client.mjs")) return;
      return updateStream + code.replaceAll("new WebSocket(", "new UpdateStream(");
    },
  };
}

/** What the workers of the library of Office documents say and draw otherwise than they should. They come built. */
const documentCorrections: readonly (readonly [string, string])[] = [
  // Written into a page, in place of a picture that cannot be opened.
  ["TIFF image unavailable", "图片无法显示"],
  // A number that is too wide for its cell would lose its front digits, and read as a smaller one.
  [
    "if(r.shrinkToFit||r.textRotation||r.wrapText)return n;",
    "if(r.shrinkToFit||r.textRotation)return n;" +
      "if(t.value.type===`number`&&!n.general)return o(n.text)>i-a-2?{text:`#`,fill:!0}:n;" +
      "if(r.wrapText)return n;",
  ],
];

function correctedDocuments(): Plugin {
  return {
    name: "riziro:corrected-documents",
    generateBundle(_options, files) {
      const workers = Object.values(files).flatMap((file) =>
        file.type === "asset" && /render-worker.*\.js$/.test(file.fileName) ? [file] : [],
      );
      for (const [wrong, right] of documentCorrections) {
        const found = workers.filter(({ source }) => Buffer.from(source).includes(wrong));
        if (found.length === 0) this.error(`Gone from the library of Office documents: ${wrong}`);
        for (const file of found) file.source = Buffer.from(file.source).toString().replaceAll(wrong, right);
      }
    },
  };
}

/** Stands in for the WebSocket of the development server's page script. */
const updateStream = `
class UpdateStream extends EventTarget {
  OPEN = 1;
  readyState = 0;
  #source = new EventSource("${updatePath}");
  constructor() {
    super();
    this.#source.onopen = () => this.#become(1, "open");
    this.#source.onmessage = ({ data }) => this.dispatchEvent(new MessageEvent("message", { data }));
    this.#source.onerror = () => {
      this.close();
      this.#become(3, "error", "close");
    };
  }
  #become(readyState, ...events) {
    this.readyState = readyState;
    for (const name of events) this.dispatchEvent(new Event(name));
  }
  send(message) {
    // A module that cannot be replaced alone; the answer would come over the way back that this stream lacks.
    if (message.includes("vite:invalidate")) location.reload();
  }
  close() {
    this.#source.close();
  }
}
`;
