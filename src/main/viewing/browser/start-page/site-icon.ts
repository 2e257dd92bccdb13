import { fetchPictureFile, type HttpClient } from "@riziro/desktop/network";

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
      const type = contentType.split(";")[0]!.trim() || "image/x-icon";
      // Many sites answer every address with their first page.
      if (bytes.length > 0 && /^image\/[\w.+-]+$/.test(type)) return `data:${type};base64,${bytes.toString("base64")}`;
    } catch (error) {
      console.info("[起始页] 没有取得站点图标:", error instanceof Error ? error.message : error);
    }
  }
  return "";
}
