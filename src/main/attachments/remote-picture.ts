import { parseHttpUrl, type HttpClient } from "@riziro/desktop/network";
import { pictureTypeOf } from "@riziro/shared/conversations";

const mostBytes = 20 * 1024 * 1024;
const mostRedirects = 4;
const timeLimitMs = 30_000;

/**
 * A picture that a reply names and the person has asked to see, as a `data:` address. The request carries nothing of
 * theirs, and only what is a picture by its bytes reaches the page.
 */
export async function fetchPicture(http: HttpClient, address: unknown): Promise<string> {
  const done = new AbortController();
  const timer = setTimeout(() => done.abort(new Error("图片加载超时")), timeLimitMs);
  try {
    let url = webAddress(address);
    for (let redirects = 0; ; redirects++) {
      const { status, headers, body } = await http.send({
        url: url.href,
        headers: { accept: "image/*" },
        signal: done.signal,
      });
      if (status === 200) return await pictureIn(body);
      const { location } = headers;
      if (status < 300 || status > 399 || typeof location !== "string" || redirects === mostRedirects) {
        throw new Error(`图片加载失败 (${status})`);
      }
      const next = webAddress(location, url);
      // The person has agreed to ask the site whose address they saw. Another one, or another port, could be a device in
      // their own home or a program on this machine; those cannot show a certificate.
      const isPublic = () => next.protocol === "https:" && parseHttpUrl(next.href) !== undefined;
      if (next.origin !== url.origin && !isPublic()) throw new Error(`图片已转到别处：${next.href}`);
      url = next;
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

async function pictureIn(body: AsyncIterable<Uint8Array>): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body) {
    size += piece.length;
    if (size > mostBytes) throw new Error("图片超过 20MB，未加载");
    pieces.push(piece);
  }
  const bytes = Buffer.concat(pieces);
  const mediaType = pictureTypeOf(bytes);
  if (!mediaType) throw new Error("这个地址不是图片，或不是 PNG、JPEG、GIF、WebP 格式");
  return `data:${mediaType};base64,${bytes.toString("base64")}`;
}
