/** Pictures and files of messages. Only a platform's own places are asked for them, also when one leads to another. */
import { followRedirects, readWhole, type HttpClient } from "@riziro/desktop/network";

const MOST_BYTES = 20 * 1024 * 1024;
const TIME_LIMIT_MS = 60_000;

export async function fetchMedia(
  http: HttpClient,
  url: string,
  isOfPlatform: (url: URL) => boolean,
  headers: Readonly<Record<string, string>> = {},
): Promise<Uint8Array> {
  const request = { url, headers, signal: AbortSignal.timeout(TIME_LIMIT_MS) };
  const answer = await followRedirects(http, request, isOfPlatform);
  if (answer.status < 200 || answer.status > 299) throw new Error(`HTTP ${answer.status}`);
  return readWhole(answer, MOST_BYTES, "超过 20MB");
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
