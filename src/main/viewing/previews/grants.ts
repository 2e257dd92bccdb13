/**
 * Addresses under which pages load local files. A page never learns how to form one, and each has an origin of its own.
 * Whether a file may be read is decided anew with every request: links change, and keys can lie below a granted folder.
 */
import { constants } from "node:fs";
import { open, readFile, stat, type FileHandle } from "node:fs/promises";
import { dirname, extname, join } from "node:path";
import { contentTypeOf } from "@riziro/documents/content-type";
import type { PageSchemes, SchemeRequest, SchemeResponse } from "@riziro/desktop";
import { fileStamp, isWithin, realPathOf, stepsWithin } from "@riziro/storage/files";
import { messageOf } from "@riziro/shared";
import { byteRange } from "./byte-range";
import { typeOfText } from "./text-type";
import followedPage from "./documents/followed-page.html?raw";
import fontPage from "./documents/font-page.html?raw";
import modelPage from "./documents/model-page.html?raw";

interface Grant {
  /** A real path. */
  readonly root: string;
  readonly isDirectory: boolean;
  /** Of a page that lies deeper in the folder: its own one, which it may read whole. */
  readonly home?: string;
  readonly viewer?: GrantedPage;
  /** Of a page that may reach the web: its place in the folder, and the grant of what it shows from there. */
  readonly online?: { readonly place: string; readonly besides: string };
  /** For pages that may reach the web. They can show what it gives, and not read it. */
  readonly isOnlyShown?: true;
  /** What was asked for, and how each file was then. */
  readonly loaded: Map<string, string | undefined>;
  edition: number;
}

/** A page of ours around one file, which it finds beside itself as "document". */
interface GrantedPage {
  readonly page: string;
  readonly document: string;
}

interface FileGrantPorts {
  schemes: Pick<PageSchemes, "addressOf">;
  /** Answers for real paths: neither the system's own, nor a key or sign-in. */
  safetyCheck(): Promise<(real: string) => boolean>;
  /** The folder of work around a real path: its project, say. */
  workFolderOf(real: string): Promise<string>;
  /** The document as HTML, for viewers that ask for it with "?reading". What it throws is a sentence for the user. */
  readAsPage(path: string): Promise<string>;
  /** What draws PDFs, and its tables and fonts. Viewers find it in "library/" beside every file. */
  library: string;
  /** The script that draws three-dimensional models. */
  modelViewer: string;
  /** The script that finds words in a page. */
  pageVisitor: string;
  /** What the pages of ours are made of. They find it in "assets/". */
  assets: string;
}

export type FileGrants = ReturnType<typeof createFileGrants>;

/** What pages are made of. Data and texts of the work around it are none of a page's business. */
const PAGE_PARTS = /^(image|font|audio|video|model|text\/(css|javascript)|application\/(javascript|wasm))\b/;

/** A script would tell what stands in it to whoever runs it. */
const SHOWN_PARTS = /^(image|audio|video|text\/css)\b/;

/** A script can ask for names without end. */
const MOST_WATCHED = 1000;

const refusal = (status: number, body: string): SchemeResponse => ({
  status,
  headers: { "content-type": "text/plain; charset=utf-8" },
  body,
});

export function createFileGrants(ports: FileGrantPorts) {
  const { schemes, safetyCheck, workFolderOf, readAsPage, library, modelViewer, pageVisitor, assets } = ports;
  const grants = new Map<string, Grant>();
  /** A place keeps its address, so what is open twice is one thing for the page. */
  const known = new Map<string, string>();

  async function grant(
    path: string,
    isDirectory: boolean,
    more: Pick<Grant, "viewer" | "home" | "online" | "isOnlyShown"> = {},
  ): Promise<{ id: string; root: string }> {
    const root = await realPathOf(path);
    if (!(await safetyCheck())(root)) throw new Error(`不允许访问系统或凭据路径: ${path}`);
    const found = await stat(root);
    if (isDirectory && !found.isDirectory()) throw new Error(`不是目录: ${path}`);
    if (!isDirectory && !found.isFile()) throw new Error(`不是文件: ${path}`);
    const { viewer, home, online, isOnlyShown } = more;
    const kind = viewer ? "viewer" : online ? "online" : isOnlyShown ? "shown" : isDirectory;
    // The work around a page may have become another folder: that of a new project.
    const key = [kind, root, home, viewer?.page, online?.besides].join(":");
    const id = known.get(key) ?? crypto.randomUUID();
    known.set(key, id);
    if (!grants.has(id)) grants.set(id, { root, isDirectory, ...more, loaded: new Map(), edition: 0 });
    return { id, root };
  }

  async function targetOf(
    { root, isDirectory, viewer, home = root, isOnlyShown }: Omit<Grant, "loaded" | "edition">,
    path: string,
  ): Promise<string | SchemeResponse> {
    const [shelf, ...names] = path.split("/");
    const folder = isDirectory || names.length === 0 ? undefined : { library, assets: viewer && assets }[shelf!];
    if (folder) {
      const real = await realPathOf(join(folder, ...names));
      return isWithin(await realPathOf(folder), real) ? real : refusal(403, "Forbidden");
    }
    if (viewer && path === "document") return targetOf({ root, isDirectory }, "");
    if (!isDirectory && path !== "") return refusal(404, "Not Found");
    const real = await realPathOf(join(root, path));
    if (!isWithin(root, real) || !(await safetyCheck())(real)) return refusal(403, "Forbidden");
    const parts = isOnlyShown ? SHOWN_PARTS : isWithin(home, real) ? undefined : PAGE_PARTS;
    if (parts && !parts.test(await contentTypeOf(extname(real)))) return refusal(403, "Forbidden");
    return real;
  }

  async function ownPageAt({ viewer }: Grant, path: string, query: URLSearchParams): Promise<string | undefined> {
    if (query.has("model")) {
      const script = await readFile(modelViewer, "utf8");
      return modelPage.replace("/* viewer */", () => script);
    }
    if (query.has("font")) return fontPage;
    if (path === "") return viewer?.page;
    if (!query.has("followed")) return undefined;
    const visitor = JSON.stringify(await readFile(pageVisitor, "utf8")).replaceAll("<", "\\u003c");
    return followedPage.replace('/* visitor */ ""', () => visitor);
  }

  return {
    /** The address of one file. */
    async grantFile(path: string): Promise<string> {
      const { id } = await grant(path, false);
      return schemes.addressOf("riziro-file", "", id);
    },

    /**
     * The address of a page that can load its neighbours, and from the work around it the pictures, fonts, styles and
     * scripts. Its edition is another number whenever something that was loaded is no longer as it was. `isGuest`: it
     * lies where nobody works, perhaps among all that the person has, and reads none of its neighbours either.
     */
    async grantSite(path: string, { isGuest = false } = {}): Promise<{ url: string; edition: number }> {
      const real = await realPathOf(path);
      const home = isGuest ? real : dirname(real);
      const { id, root } = await grant(await workFolderOf(real), true, { home });
      const granted = grants.get(id)!;
      if ([...granted.loaded].some(([part, stamp]) => fileStamp(part) !== stamp)) {
        granted.loaded.clear();
        granted.edition++;
      }
      const place = stepsWithin(root, real).join("/");
      return { url: schemes.addressOf("riziro-file", place, id), edition: granted.edition };
    },

    /**
     * The address of a page that may load from the web, and send there. So of the files beside it, it gets pictures and
     * styles to show, from another origin, and reads none. It is of another site too: a page that has read them could
     * leave it a cookie.
     */
    async grantOnlinePage(path: string): Promise<string> {
      const real = await realPathOf(path);
      const { id: besides, root } = await grant(await workFolderOf(real), true, { isOnlyShown: true });
      const place = stepsWithin(root, real).join("/");
      const { id } = await grant(real, false, { online: { place, besides } });
      return schemes.addressOf("riziro-online-file", place, id);
    },

    /** The address of a page of ours that shows the file. */
    async grantPage(viewer: GrantedPage): Promise<string> {
      const { id } = await grant(viewer.document, false, { viewer });
      return schemes.addressOf("riziro-file", "", id);
    },

    async answer(request: SchemeRequest): Promise<SchemeResponse> {
      const { host, method, range } = request;
      const granted = grants.get(host);
      if (!granted) return refusal(404, "Not Found");
      const { online, isOnlyShown } = granted;
      if (online && request.path !== online.place) {
        return { status: 307, headers: { location: schemes.addressOf("riziro-file", request.path, online.besides) } };
      }
      const path = online ? "" : request.path;
      const query = online || isOnlyShown ? new URLSearchParams() : request.query;
      const own = new URL(schemes.addressOf(online ? "riziro-online-file" : "riziro-file", "", host)).origin;
      const besides = online && new URL(schemes.addressOf("riziro-file", "", online.besides)).origin;
      const policy = {
        "content-security-policy": isOnlyShown ? SHOWN_POLICY : besides ? onlinePolicy(own, besides) : policyFor(own),
        // Otherwise whoever has the address may read it.
        ...(isOnlyShown && { "access-control-allow-origin": own }),
      };
      const ownPage = await ownPageAt(granted, path, query);
      if (ownPage !== undefined) {
        return { status: 200, headers: { "content-type": "text/html; charset=utf-8", ...policy }, body: ownPage };
      }
      const target = await targetOf(granted, path);
      if (typeof target !== "string") return target;
      if (granted.isDirectory && granted.loaded.size < MOST_WATCHED) granted.loaded.set(target, fileStamp(target));
      if (query.has("reading")) {
        // Whoever has lost their way to it sees its source, and nothing in it runs.
        return readAsPage(target).then(
          (html) => ({ status: 200, headers: { "content-type": "text/plain; charset=utf-8" }, body: html }),
          (error: unknown) => refusal(422, messageOf(error)),
        );
      }
      const file = await openChecked(target);
      if (!file) return refusal(404, "Not Found");
      let isGiven = false;
      try {
        const { size } = await file.stat();
        const part = byteRange(range, size);
        if (part === "unsatisfiable") return { status: 416, headers: { "content-range": `bytes */${size}` } };
        const { start, end } = part ?? { start: 0, end: size - 1 };
        // A viewer knows that it is text, whatever its name means elsewhere.
        const type = await contentTypeOf(query.has("text") ? "txt" : extname(target));
        const typeWithEncoding = await typeOfText(type, file, size);
        const headers = { "content-type": typeWithEncoding, ...policy };
        if (online && size < LARGEST_CHANGED) {
          return { status: 200, headers, body: withSecureAddresses(await file.readFile()) };
        }
        isGiven = method === "GET" && size > 0;
        return {
          status: part ? 206 : 200,
          headers: {
            ...headers,
            "accept-ranges": "bytes",
            "content-length": String(end - start + 1),
            ...(part && { "content-range": `bytes ${start}-${end}/${size}` }),
          },
          ...(isGiven && { body: file.createReadStream({ start, end }) }),
        };
      } finally {
        if (!isGiven) await file.close();
      }
    },
  };
}

/**
 * What is read is what was checked, though a link may have come into its way since. In front of a pipe nobody waits: a
 * page with a few of them as pictures would keep the host from its disk.
 */
async function openChecked(real: string): Promise<FileHandle | undefined> {
  const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants;
  const file = await open(real, O_RDONLY | O_NOFOLLOW | O_NONBLOCK).catch(() => undefined);
  if (!file) return undefined;
  const isChecked = (await file.stat()).isFile() && (await realPathOf(real)) === real;
  if (isChecked) return file;
  await file.close();
  return undefined;
}

/** A page from a folder may run and load what lies in that folder, and reaches nothing else. */
function policyFor(own: string): string {
  return [
    `default-src ${own} data: blob: 'unsafe-inline' 'unsafe-eval'`,
    `form-action ${own}`,
    `base-uri ${own}`,
    "object-src 'none'",
  ].join("; ");
}

const LARGEST_CHANGED = 64 * 1024 * 1024;

/** Addresses without a scheme would get that of our own, which leads nowhere in the web. */
function withSecureAddresses(page: Buffer): Buffer {
  const text = page.toString("latin1").replace(/(\b(?:src|href)\s*=\s*["']?)\/\//gi, "$1https://");
  return Buffer.from(text, "latin1");
}

const SHOWN_POLICY = "default-src 'none'; sandbox";

/** The web has no plain addresses any more; those that are left lead to this machine and its network. */
function onlinePolicy(own: string, besides: string): string {
  const web = "https: data: blob:";
  return [
    `default-src ${web} 'unsafe-inline' 'unsafe-eval'`,
    ...["img-src", "media-src", "style-src"].map((part) => `${part} ${own} ${besides} ${web} 'unsafe-inline'`),
    `connect-src wss: ${web}`,
    "form-action https:",
    `base-uri ${own} https:`,
    "object-src 'none'",
  ].join("; ");
}
