import { fetchPictureFile, type HttpClient } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";

const TIME_LIMIT_MS = 8000;
const MOST_BYTES = 256 * 1024;

/** The icon of a site as a `data:` address; empty when neither the site nor the service has one. */
export async function fetchSiteIcon(http: HttpClient, site: string, service: string | undefined): Promise<string> {
  const { host, origin } = new URL(site);
  const places = [`${origin}/favicon.ico`];
  if (service) places.push(`${service.replace(/\/$/, "")}/s2/favicons?domain=${encodeURIComponent(host)}&sz=64`);
  for (const place of places) {
    try {
      const { bytes, contentType } = await fetchPictureFile(http, place, {
        mostBytes: MOST_BYTES,
        signal: AbortSignal.timeout(TIME_LIMIT_MS),
      });
      const named = contentType.split(";")[0]!.trim();
      // Many servers do not know the type of icons, and many sites answer every address with their first page.
      const type = /^image\/[\w.+-]+$/.test(named) ? named : "image/x-icon";
      const isPage = /^[\s\ufeff]*<(!doctype|html|head|body)\b/i.test(bytes.subarray(0, 500).toString());
      if (bytes.length > 0 && !isPage) return `data:${type};base64,${bytes.toString("base64")}`;
    } catch (error) {
      console.info("[起始页] 没有取得站点图标:", messageOf(error));
    }
  }
  return "";
}
