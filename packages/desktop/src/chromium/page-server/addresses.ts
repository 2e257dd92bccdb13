import { createHmac, randomBytes } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { isSameSecret } from "../../network/same-secret";
import type { PageScheme, PageSchemes } from "../../runtime";

/** Where pages find us: names that browsers resolve to this machine, never to a real host. */
export const appHost = "app.localhost";
export const appOrigin = `http://${appHost}`;
/** Every window begins with this empty page. It is of the same site, so that the page after it needs no new process. */
export const startAddress = `${appOrigin}/-/start`;

export interface SchemePlace {
  readonly scheme: PageScheme;
  readonly host: string;
}

interface Addresses extends Pick<PageSchemes, "addressOf" | "policySourceOf"> {
  /** What a host name of ours stands for; undefined for every other name and for guessed ones. */
  schemePlaceOf(hostName: string): SchemePlace | undefined;
}

const schemes: readonly PageScheme[] = [
  "riziro-file",
  "riziro-online-file",
  "riziro-skin",
  "riziro-visualization",
  "riziro-plugin",
  "riziro-browser-dialog",
];

/**
 * The app's pages live on one origin and show a cookie. Everything else is foreign content: each host of its scheme
 * gets an origin, and so a process, apart from the app's. Browsers send no cookie there (other site, sandboxed frames,
 * fonts, `fetch`), so these addresses carry their proof in the host name itself.
 */
export function createAddresses(key: string): Addresses {
  const proofOf = ({ scheme, host }: SchemePlace) =>
    createHmac("sha256", key).update(`${scheme}\n${host}`).digest("hex").slice(0, 32);

  return {
    addressOf(scheme, path, host = "") {
      const pathText = path.split("/").map(encodeURIComponent).join("/");
      if (scheme === "app") return `${appOrigin}/${pathText}`;
      return `http://${toLabels(host)}.${proofOf({ scheme, host })}.${scheme}.localhost/${pathText}`;
    },

    policySourceOf: (scheme) => (scheme === "app" ? appOrigin : `http://*.${scheme}.localhost`),

    schemePlaceOf(hostName) {
      if (hostName === appHost) return { scheme: "app", host: "" };
      const [localhost, schemeName, proof = "", ...labels] = hostName.split(".").reverse();
      const scheme = schemes.find((known) => known === schemeName);
      if (localhost !== "localhost" || !scheme) return undefined;
      const place = { scheme, host: fromLabels(labels.reverse()) };
      return isSameSecret(proof, proofOf(place)) ? place : undefined;
    },
  };
}

// Host names know lower-case letters, digits and hyphens, 63 to a label. Any other text is written in hexadecimal.
const written = "x-";

function toLabels(host: string): string {
  if (/^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/.test(host) && !/^(x-|xn--)/.test(host)) return host;
  const digits = Buffer.from(host).toString("hex");
  return [written + "0", ...(digits.match(/.{1,60}/g) ?? [])].join(".");
}

function fromLabels(labels: readonly string[]): string {
  const [first = "", ...digits] = labels;
  return first.startsWith(written) ? Buffer.from(digits.join(""), "hex").toString() : labels.join(".");
}

/** The key that keeps page addresses, and with them the storage of plugin pages, the same at every start. */
export async function readAddressKey(folder: string): Promise<string> {
  const path = join(folder, "page-addresses.key");
  const kept = await readFile(path, "utf8").catch(() => "");
  if (/^[0-9a-f]{64}$/.test(kept)) return kept;
  const key = randomBytes(32).toString("hex");
  await mkdir(folder, { recursive: true });
  // On a full disk pages still open, only under addresses of their own.
  await writeFile(path, key, { mode: 0o600 }).catch((error: unknown) => console.error("[页面服务]", error));
  return key;
}
