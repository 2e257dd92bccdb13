/** What the browser gets of a plugin: the files of its package, and in each page the script that makes `riziro`. */
import { randomBytes } from "node:crypto";
import { contentTypeOf } from "@riziro/documents/content-type";
import type { SchemeRequest, SchemeResponse } from "@riziro/desktop";
import { isPluginId, readPackageFile, type PluginLibrary } from "../packages";

interface ServedFilesPorts {
  library: Pick<PluginLibrary, "find">;
  /** The script in front of all others. */
  bridge(): Promise<string>;
  isDark(): Promise<boolean>;
  /** Where our own pages live, which alone may hold one of a plugin. */
  appOrigin: string;
}

/**
 * A page reaches its own files and nothing else. Scripts run that stand in the package: what comes into the page later,
 * from the network or a model, brings none along.
 */
const policyOf = (nonce: string, appOrigin: string): string => {
  const own = "'self' data: blob:";
  return [
    "default-src 'none'",
    `script-src 'self' 'nonce-${nonce}' 'wasm-unsafe-eval'`,
    "style-src 'self' 'unsafe-inline'",
    `img-src ${own}`,
    `media-src ${own}`,
    `font-src ${own}`,
    `connect-src ${own}`,
    `frame-src ${own}`,
    // As a service worker, one of the package's own files could answer in our place.
    "worker-src blob:",
    "base-uri 'none'",
    "form-action 'none'",
    `frame-ancestors 'self' ${appOrigin}`,
  ].join("; ");
};

/** Scrollbars, fields and the ground follow the theme, unless the page says otherwise. */
const THEME_STYLE =
  "<style>:where(html){color-scheme:light}:where(html[data-riziro-theme=dark]){color-scheme:dark}</style>";

export function createServedFiles({ library, bridge, isDark, appOrigin }: ServedFilesPorts) {
  return async function serve({ host, path }: Pick<SchemeRequest, "host" | "path">): Promise<SchemeResponse> {
    if (!isPluginId(host) || path === "") return { status: 403, body: "Forbidden" };
    const plugin = await library.find(host);
    const bytes = plugin?.enabled ? await readPackageFile(plugin.package, path) : undefined;
    if (!bytes) return { status: 404, body: "Not Found" };
    const nonce = randomBytes(16).toString("hex");
    const type = await contentTypeOf(path.split("/").at(-1)!);
    const headers = {
      "content-type": type,
      "content-security-policy": policyOf(nonce, appOrigin),
      "referrer-policy": "no-referrer",
      // A process of its own: a plugin that hangs stops no other.
      "origin-agent-cluster": "?1",
    };
    if (!type.startsWith("text/html")) return { status: 200, headers, body: bytes };
    const opening = `<script nonce="${nonce}" data-theme="${(await isDark()) ? "dark" : "light"}" data-locale="zh-CN">`;
    // Without quotes: inside a script this may stand in a text, which it must not end.
    const page = bytes.toString().replace(/<script(?=[\s>])/gi, `<script nonce=${nonce}`);
    // In front of the type of the document it would change how all of it is drawn.
    const [start = ""] = /^\ufeff?(?:\s|<!--[^]*?-->)*<!doctype[^>]*>/i.exec(page) ?? [];
    return {
      status: 200,
      headers,
      body: `${start}${opening}${await bridge()}</script>${THEME_STYLE}${page.slice(start.length)}`,
    };
  };
}
