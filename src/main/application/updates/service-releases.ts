import type { HttpClient } from "@riziro/desktop/network";
import type { PublishedRelease } from "@riziro/shared/messages";
import * as z from "zod";
import { publishedReleaseSchema } from "./repository-releases";

const MOST_BYTES = 8 * 1024 * 1024;

/** The releases of the hosted edition, the newest first. None when the makers' service does not answer. */
export async function listServiceReleases(
  http: Pick<HttpClient, "send">,
  address: string,
): Promise<PublishedRelease[]> {
  if (!address) return [];
  try {
    const { status, readText } = await http.send({ url: address, signal: AbortSignal.timeout(15_000) });
    if (status !== 200) throw new Error(`HTTP ${status}`);
    return z.array(publishedReleaseSchema).parse(JSON.parse((await readText(MOST_BYTES)).text));
  } catch (error) {
    console.error("[版本历史] 服务器 releases 不可用:", error);
    return [];
  }
}
