import { readFile } from "node:fs/promises";
import { extname } from "node:path";
import { resolveInside } from "@riziro/storage/files";
import type { PageFile } from "./page-file";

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

/** Reads the files of a built page. Nothing outside the folder is reachable, whatever the path says. */
export function builtFiles(directory: string): (path: string) => Promise<PageFile | undefined> {
  return async (path) => {
    try {
      const file = resolveInside(directory, path);
      return {
        contentType: contentTypes[extname(file)] ?? "application/octet-stream",
        // The names of these files hold a hash of their content.
        cacheControl: path.startsWith("assets/") ? "public, max-age=31536000, immutable" : "no-cache",
        body: await readFile(file),
      };
    } catch {
      return undefined;
    }
  };
}
