/**
 * Web sites whose key is known to be in wrong hands. No browser asks us about a certificate, so it is looked at before the
 * browser's own connection, once for each site and list. Without a feed nothing is fetched and nobody is asked.
 */
import type { X509Certificate } from "node:crypto";
import { readFile } from "node:fs/promises";
import { isIP } from "node:net";
import type { Duplex } from "node:stream";
import { connect as secure } from "node:tls";
import { keyDigestOf } from "@riziro/desktop/certificates";
import type { HttpClient } from "@riziro/desktop/network";
import { atomicWriteFile } from "@riziro/storage/files";
import { isRecord, messageOf } from "@riziro/shared";

/**
 * Reading stops at this many different pins, and the rest of a longer list is ignored without an
 * error.
 */
const MOST_PINS = 10_000;
const MOST_FEED_BYTES = 1024 * 1024;
const REFRESH_MS = 6 * 60 * 60_000;
const FEED_LIMIT_MS = 10_000;
const LOOK_LIMIT_MS = 5000;

interface CertificatePorts {
  http: HttpClient;
  feedAddress(): string | undefined;
  cachePath: string;
}

export interface Certificates {
  /** Whether the site at the end of this connection shows a key of the list. */
  isRefused(site: { host: string; port: number }, connect: () => Promise<Duplex>): Promise<boolean>;
  end(): void;
}

export function createCertificates({ http, feedAddress, cachePath }: CertificatePorts): Certificates {
  let pins: ReadonlySet<string> = new Set();
  // Holds promises and not results, so that connections opened at the same time share one look at
  // the site.
  let verdicts = new Map<string, Promise<boolean>>();
  let loading: Promise<void> | undefined;
  let refreshing: NodeJS.Timeout | undefined;

  // Verdicts were reached against the old list, so they go with it and each site is looked at
  // again.
  function install(list: readonly string[]): void {
    pins = new Set(list);
    verdicts = new Map();
  }

  // Never rejects, which lets load start it without waiting. The list is parsed before it is
  // installed, so a failed request or an invalid list leaves the former pins in force.
  async function refresh(): Promise<void> {
    const url = feedAddress();
    if (!url) return;
    try {
      const answer = await http.send({
        url,
        headers: { accept: "application/json" },
        signal: AbortSignal.timeout(FEED_LIMIT_MS),
      });
      if (answer.status < 200 || answer.status > 299) throw new Error(`证书黑名单请求失败：HTTP ${answer.status}`);
      const { text } = await answer.readText(MOST_FEED_BYTES);
      const list = parseCertificateBlacklist(JSON.parse(text));
      install(list);
      const cache = { version: 1, updatedAt: new Date().toISOString(), spkiSha256: list };
      // Caught on its own, because the new list already applies: a failed write matters only for
      // the next start.
      await atomicWriteFile(cachePath, JSON.stringify(cache)).catch((error: unknown) => {
        console.warn("[受管浏览器] 写入证书黑名单缓存失败:", messageOf(error));
      });
    } catch (error) {
      console.warn("[受管浏览器] 更新证书黑名单失败:", messageOf(error));
    }
  }

  async function load(): Promise<void> {
    try {
      install(parseCertificateBlacklist(JSON.parse(await readFile(cachePath, "utf8"))));
    } catch {
      // The feed brings the list anew.
    }
    // Not awaited, so the first connections are judged by the cached list, or let through when
    // there is none, instead of waiting for the feed.
    void refresh();
    refreshing = setInterval(() => void refresh(), REFRESH_MS).unref();
  }

  async function look(host: string, connect: () => Promise<Duplex>): Promise<boolean> {
    const socket = await connect();
    try {
      // The await keeps the socket open until the keys are read; without it, finally would destroy
      // the socket first.
      return (await keysOf(socket, host)).some((key) => pins.has(key));
    } finally {
      socket.destroy();
    }
  }

  return {
    async isRefused({ host, port }, connect) {
      if (!feedAddress()) return false;
      // Callers that arrive together wait for the same load, so the cache is read once and one
      // timer is set.
      await (loading ??= load());
      if (pins.size === 0) return false;
      const place = `${host}:${port}`;
      // The browser itself judges what cannot be looked at.
      const verdict = verdicts.get(place) ?? look(host, connect).catch(() => false);
      // Stored before anything is awaited, so the next connection to this place finds the look
      // already under way.
      verdicts.set(place, verdict);
      return verdict;
    },
    end: () => clearInterval(refreshing),
  };
}

/** The keys of the site's certificate and of those that vouch for it. */
function keysOf(socket: Duplex, host: string): Promise<string[]> {
  return new Promise((resolve, reject) => {
    // The handshake must also succeed with a certificate that does not verify, since only its keys
    // are wanted here. A server name is sent for names alone, as TLS does not allow IP addresses
    // there.
    const connection = secure({ socket, rejectUnauthorized: false, ...(isIP(host) === 0 && { servername: host }) });
    // A silent site ends in an error, which rejects the promise, and isRefused then answers false.
    const timer = setTimeout(() => connection.destroy(new Error("silence")), LOOK_LIMIT_MS);
    connection.once("close", () => clearTimeout(timer)).once("error", reject);
    connection.once("secureConnect", () => {
      const keys: string[] = [];
      let certificate: X509Certificate | undefined = connection.getPeerX509Certificate();
      // The bound ends the walk even if a certificate leads back to itself.
      while (certificate && keys.length < 10) {
        keys.push(keyOf(certificate));
        certificate = certificate.issuerCertificate;
      }
      resolve(keys);
    });
  });
}

/**
 * Lowercase hex, the same form that the parser gives to pins, so that the two can be compared as
 * strings.
 */
export const keyOf = (certificate: X509Certificate): string => keyDigestOf(certificate).toString("hex");

export function parseCertificateBlacklist(document: unknown): string[] {
  // Both a bare array and a record with the array under spkiSha256 are accepted, and the cache
  // file uses the latter.
  const list: unknown = isRecord(document) ? document["spkiSha256"] : document;
  if (!Array.isArray(list)) throw new Error("证书黑名单格式无效。");
  const pins = new Set<string>();
  for (const entry of list) {
    const pin = typeof entry === "string" ? entry.trim().toLowerCase() : "";
    if (/^[\da-f]{64}$/.test(pin)) pins.add(pin);
    if (pins.size === MOST_PINS) break;
  }
  // An empty list is an error, so a feed without one valid pin cannot wipe out the list in force.
  if (pins.size === 0) throw new Error("证书黑名单为空。");
  return [...pins];
}
