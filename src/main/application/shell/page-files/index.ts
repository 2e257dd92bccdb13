import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import type { SchemeRequest, SchemeResponse } from "@riziro/desktop";
import { createHash, randomBytes } from "node:crypto";
import { text } from "node:stream/consumers";
import { resolveInside } from "@riziro/storage/files";
import { contentPolicy } from "./content-policy";

type PageFilesOptions = {
  /** Folder of the script that gives a page its bridge, `bridge.js`. The build makes it, in development too. */
  bridgeDirectory: string;
  /** Names for the content policy of the schemes from which pages show pictures and play sounds. */
  assetSources: readonly string[];
} & (
  | {
      /** Folder of the built page. */
      directory: string;
    }
  | {
      /** Address of the development server, for example "http://127.0.0.1:5199". */
      developmentServer: string;
    }
);

/** Answers the requests of our own pages for their documents, scripts and styles. */
export function createPageFiles(options: PageFilesOptions): (request: SchemeRequest) => Promise<SchemeResponse> {
  const read = "directory" in options ? builtFiles(options.directory) : developmentFiles(options.developmentServer);
  const bridge = bridgeFile(options.bridgeDirectory);

  return async (request) => {
    const { path, query } = request;
    const file = path === "bridge.js" ? await bridge(query) : await read(path || "index.html", query);
    if (!file) return { status: 404, headers: { "Content-Type": "text/plain; charset=utf-8" }, body: "没有这个文件" };
    const headers = { "Content-Type": file.contentType, "Cache-Control": file.cacheControl };
    if (!file.contentType.startsWith("text/html")) return { status: 200, headers, body: file.body };

    const nonce = randomBytes(16).toString("base64");
    const page = file.body instanceof Uint8Array ? new TextDecoder().decode(file.body) : await text(file.body);
    const policy = contentPolicy(nonce, options.assetSources);
    return {
      status: 200,
      headers: { ...headers, "Cache-Control": "no-store", "Content-Security-Policy": policy },
      // The build has marked every script of the document; each document gets a nonce of its own.
      body: page
        .replaceAll(/ nonce="[^"]*"/g, ` nonce="${nonce}"`)
        .replace("/bridge.js", `/bridge.js?${(await bridge())?.build}`),
    };
  };
}

/** One file of a page, before a document gets its nonce. */
interface PageFile {
  contentType: string;
  cacheControl: string;
  body: Uint8Array | NodeJS.ReadableStream;
}

const contentTypes: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
  ".wasm": "application/wasm",
  ".mp3": "audio/mpeg",
};

const unchanging = "public, max-age=31536000, immutable";

/** Reads the files of a built page. Nothing outside the folder is reachable, whatever the path says. */
function builtFiles(directory: string): (path: string) => Promise<(PageFile & { body: Uint8Array }) | undefined> {
  return async (path) => {
    try {
      const file = resolveInside(directory, path);
      return {
        contentType: contentTypes[extname(file)] ?? "application/octet-stream",
        // The names of these files hold a hash of their content.
        cacheControl: path.startsWith("assets/") ? unchanging : "no-cache",
        body: await readFile(file),
      };
    } catch {
      return undefined;
    }
  };
}

/**
 * The bridge has the same name in every build, so its address says which it is of. Then the browser keeps it, with what it
 * has compiled of it.
 */
function bridgeFile(directory: string) {
  const read = builtFiles(directory);
  return async (asked?: URLSearchParams) => {
    const file = await read("bridge.js");
    if (!file) return undefined;
    const build = createHash("sha256").update(file.body).digest("hex").slice(0, 16);
    return { ...file, build, ...(asked?.has(build) && { cacheControl: unchanging }) };
  };
}

/** Passes requests on to the development server of the page, which also streams its updates this way. */
function developmentFiles(server: string): (path: string, query: URLSearchParams) => Promise<PageFile | undefined> {
  return async (path, query) => {
    const address = new URL(server);
    address.pathname = path;
    // The development server tells "?url" from "?url=".
    address.search = query.toString().replace(/=(?=&|$)/g, "");
    const response = await fetch(address);
    if (!response.ok || !response.body) return undefined;
    return {
      contentType: response.headers.get("Content-Type") ?? "application/octet-stream",
      cacheControl: response.headers.get("Cache-Control") ?? "no-cache",
      body: Readable.fromWeb(response.body as ReadableStream),
    };
  };
}
