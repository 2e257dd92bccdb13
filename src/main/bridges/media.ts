/** Pictures and files of messages. Only a platform's own places are asked for them, also when one leads to another. */
import type { HttpClient } from "@riziro/desktop/network";

const MOST_BYTES = 20 * 1024 * 1024;
const MOST_REDIRECTS = 4;
const TIME_LIMIT_MS = 60_000;

/** The headers go to the address itself, and never to where it leads. */
export async function fetchMedia(
  http: HttpClient,
  address: string,
  isOfPlatform: (url: URL) => boolean,
  headers?: Readonly<Record<string, string>>,
) {
  const signal = AbortSignal.timeout(TIME_LIMIT_MS);
  let url = URL.parse(address);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    if (!url || !isOfPlatform(url)) throw new Error("下载地址不属于该平台");
    const answer = await http.send({ url: url.href, signal, ...(redirects === 0 && headers && { headers }) });
    const { status, body } = answer;
    if (status >= 200 && status <= 299) return readAll(body);
    const { location } = answer.headers;
    if (status < 300 || status > 399 || typeof location !== "string") throw new Error(`HTTP ${status}`);
    url = URL.parse(location, url.href);
  }
  throw new Error("重定向过多");
}

async function readAll(body: AsyncIterable<Uint8Array>): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body) {
    size += piece.length;
    if (size > MOST_BYTES) throw new Error(`超过 ${MOST_BYTES / 1024 / 1024}MB`);
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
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
