import type { SchemeRequest, SchemeResponse } from "@riziro/desktop";
import { randomBytes } from "node:crypto";
import { text } from "node:stream/consumers";
import { builtFiles } from "./built-files";
import { contentPolicy } from "./content-policy";
import { developmentFiles } from "./development-files";

export type PageFilesOptions = {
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
  const bridge = builtFiles(options.bridgeDirectory);

  return async (request) => {
    const { path, query } = request;
    const file = path === "bridge.js" ? await bridge(path) : await read(path || "index.html", query);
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
      body: page.replaceAll(/ nonce="[^"]*"/g, ` nonce="${nonce}"`),
    };
  };
}
