/** A file of a Core. There is one way to its content, for whoever opens, shows or saves it here. */
import { Buffer } from "node:buffer";
import { isRecord } from "@riziro/shared";
import type { FileAccess } from "@riziro/shared/messages";
import { CoreClientError } from "../connection/requests";
import type { Ask } from "./form";

interface CoreFile {
  /** Where it lies there. */
  path: string;
  content: Buffer;
}

const isWhole = (path: string) => /^([\\/]|[a-z]:[\\/])/i.test(path);

/** Where it may lie: a page may only know from where a path leads on. */
export const placesOf = (path: string, { candidateBasePaths = [] }: FileAccess = {}): string[] =>
  isWhole(path) ? [path] : [path, ...candidateBasePaths.map((base) => `${base}/${path}`)];

/** Null when it is not there, or may not be read. */
export async function previewOf(ask: Ask, path: string, access: FileAccess = {}): Promise<CoreFile | null> {
  for (const place of placesOf(path, access)) {
    const call = { route: "previewFile", id: access.sessionId, query: { path: place } } as const;
    const found = await ask(call).catch(nothingIfMissing);
    const file = readFile(found, place);
    if (file) return file;
  }
  return null;
}

/** Nothing, as for a file that cannot be previewed. */
function nothingIfMissing(error: unknown): null {
  if (error instanceof CoreClientError && (error.status === 404 || error.status === 415)) return null;
  throw error;
}

function readFile(found: unknown, path: string): CoreFile | undefined {
  if (typeof found === "string") return { path, content: Buffer.from(found) };
  if (!isRecord(found) || typeof found.dataUrl !== "string") return undefined;
  const { resolvedPath, dataUrl } = found;
  const content = Buffer.from(dataUrl.slice(dataUrl.indexOf(",") + 1), "base64");
  return { path: typeof resolvedPath === "string" ? resolvedPath : path, content };
}
