/** Where a platform is, and the pictures and files that lie with it. */
import { followRedirects, readWhole, type HttpClient } from "@riziro/desktop/network";

const MOST_BYTES = 20 * 1024 * 1024;
/** Who sends such a file again gets it no further. */
export const TOO_LARGE = "超过 20MB";
const TIME_LIMIT_MS = 60_000;

export interface PlatformSite {
  http: HttpClient;
  /** Of its open interface. */
  address: string;
  /** Nothing that it names is asked elsewhere. */
  isOurs(url: URL): boolean;
}

export async function fetchMedia(
  { http, isOurs }: Pick<PlatformSite, "http" | "isOurs">,
  url: string,
  headers: Readonly<Record<string, string>> = {},
): Promise<Uint8Array> {
  const answer = await followRedirects(http, { url, headers, signal: AbortSignal.timeout(TIME_LIMIT_MS) }, isOurs);
  if (answer.status < 200 || answer.status > 299) throw new Error(`HTTP ${answer.status}`);
  return readWhole(answer, MOST_BYTES, TOO_LARGE);
}

/** For a platform that has moved to this machine, where people try it out, that is the only place. */
export function placesOf(address: string, domains: readonly string[]): (url: URL) => boolean {
  const home = new URL(address);
  const isOwn = domains.some((domain) => isWithin(home.hostname, domain));
  return ({ protocol, hostname, port }) =>
    isOwn
      ? ["https:", "wss:"].includes(protocol) && domains.some((domain) => isWithin(hostname, domain))
      : hostname === home.hostname && port === home.port;
}

const isWithin = (hostname: string, domain: string) => hostname === domain || hostname.endsWith(`.${domain}`);
