import { Readable } from "node:stream";
import type { ReadableStream } from "node:stream/web";
import type { PageFile } from "./page-file";

/** Passes requests on to the development server of the page, which also streams its updates this way. */
export function developmentFiles(
  server: string,
): (path: string, query: URLSearchParams) => Promise<PageFile | undefined> {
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
