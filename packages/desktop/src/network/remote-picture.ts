import { pictureTypeOf } from "@riziro/shared/conversations";
import type { HttpClient } from "./http-client";
import { parseHttpUrl } from "./public-address";
import { readWhole } from "./read-whole";

const usualMostBytes = 20 * 1024 * 1024;
const mostRedirects = 4;
const timeLimitMs = 30_000;

interface PictureRequest {
  /** The only site that may lie in the person's own home or on this machine; that of the address when absent. */
  trustedOrigin?: string;
  /** The key for the trusted site; no other gets it. */
  authorization?: string;
  signal?: AbortSignal;
  mostBytes?: number;
}

interface FetchedPicture {
  bytes: Buffer;
  mediaType: string;
}

/** A picture from an address that a model or a service has named. Only what is a picture by its bytes is one. */
export async function fetchPicture(
  http: HttpClient,
  address: unknown,
  request: PictureRequest = {},
): Promise<FetchedPicture> {
  const { bytes } = await fetchPictureFile(http, address, request);
  const mediaType = pictureTypeOf(bytes);
  if (!mediaType) throw new Error("这个地址不是图片，或不是 PNG、JPEG、GIF、WebP 格式");
  return { bytes, mediaType };
}

/** The file at such an address, whatever the service really gives when it is asked for a picture. */
export async function fetchPictureFile(
  http: HttpClient,
  address: unknown,
  { trustedOrigin, authorization, signal, mostBytes = usualMostBytes }: PictureRequest = {},
): Promise<{ bytes: Buffer; contentType: string }> {
  const done = new AbortController();
  const timer = setTimeout(() => done.abort(new Error("图片加载超时")), timeLimitMs);
  try {
    let url = webAddress(address);
    const trusted = trustedOrigin ?? url.origin;
    for (let redirects = 0; ; redirects++) {
      const isTrusted = url.origin === trusted;
      // Another site, or another port, could be a device in the person's home or a program on this machine; those cannot
      // show a certificate. Where a service has left the picture without one, its name must lead outside.
      const isPlain = url.protocol === "http:";
      const isNamed = trustedOrigin !== undefined && redirects === 0;
      if (!isTrusted && ((isPlain && !isNamed) || parseHttpUrl(url.href) === undefined)) {
        throw new Error(`图片已转到别处：${url.href}`);
      }
      const answer = await http.send({
        url: url.href,
        headers: { accept: "image/*", ...(isTrusted && authorization && { authorization }) },
        signal: signal ? AbortSignal.any([signal, done.signal]) : done.signal,
        ...(!isTrusted && isPlain && { staysOutside: true }),
      });
      const { status, headers } = answer;
      if (status === 200) {
        const bytes = await readWhole(answer, mostBytes, `图片超过 ${Math.ceil(mostBytes / 1024 / 1024)}MB，未加载`);
        return { bytes, contentType: String(headers["content-type"] ?? "") };
      }
      const { location } = headers;
      if (status < 300 || status > 399 || typeof location !== "string" || redirects === mostRedirects) {
        throw new Error(`图片加载失败 (${status})`);
      }
      url = webAddress(location, url);
    }
  } finally {
    clearTimeout(timer);
    // Answers that were not read to their end.
    done.abort();
  }
}

function webAddress(address: unknown, base?: URL): URL {
  const url = typeof address === "string" ? URL.parse(address, base?.href) : null;
  if (!url || !["http:", "https:"].includes(url.protocol)) throw new Error("图片地址须以 http:// 或 https:// 开头");
  // What stands before an "@" looks like the site, and is not.
  if (url.username || url.password) throw new Error("图片地址带有用户名，未加载");
  if (/\.localhost\.?$/.test(url.hostname)) throw new Error("图片地址指向 Riziro 自己，未加载");
  return url;
}
