/** Where updates come from, and in which order they are asked. */
import { messageOf } from "@riziro/shared";
import { isPrerelease } from "@riziro/shared/releases";
import { isOnThisMachine } from "@riziro/desktop/network";

export interface UpdateSource {
  id: "override" | "domestic" | "domestic-fallback" | "public";
  /** For the log, and for people when it fails. */
  label: string;
  /** Ends with a slash. */
  url: string;
}

/** The addresses that a build was given; empty where there is none. */
export type UpdateFeeds = Readonly<Record<Exclude<UpdateSource["id"], "override">, string>>;

interface Build {
  version: string;
  edition: "commercial" | "oss";
  feeds: UpdateFeeds;
  /** What the person's environment names. */
  override: string | undefined;
}

export function buildUpdateSources({ version, edition, feeds, override }: Build): UpdateSource[] {
  if (isPrerelease(version)) return [];
  const own = [
    { id: "domestic", label: "国内更新服务器", url: feedAddress(feeds.domestic) },
    { id: "domestic-fallback", label: "备用国内更新源", url: feedAddress(feeds["domestic-fallback"]) },
    { id: "public", label: "公开更新源", url: edition === "oss" ? feedAddress(feeds.public) : undefined },
  ] as const;
  const given = feedAddress(override ?? "");
  if (override && !(given?.startsWith("https:") && hasDomainName(given))) {
    console.warn("[更新] 忽略不安全的 RIZIRO_UPDATE_FEED_URL，仅允许 HTTPS 域名");
  } else if (given && !own.some(({ url }) => url === given)) {
    return withAddress([{ id: "override", label: "环境变量更新源", url: given }, ...own]);
  }
  return withAddress(own);
}

const withAddress = (sources: readonly (Omit<UpdateSource, "url"> & { url: string | undefined })[]) =>
  sources.filter((source): source is UpdateSource => source.url !== undefined);

/** In one form, so that two that mean the same are the same. Only a server on this machine needs no certificate. */
function feedAddress(text: string): string | undefined {
  const url = URL.parse(text.trim());
  if (!url || !isSafeAddress(url)) return undefined;
  url.hash = url.search = "";
  return url.href.endsWith("/") ? url.href : `${url.href}/`;
}

const isSafeAddress = ({ protocol, href }: URL): boolean =>
  protocol === "https:" || (protocol === "http:" && isOnThisMachine(href));

/** Whether one may be led there from an address: never from the network to a program on this machine. */
export const leadsSafelyFrom = (first: string) => (url: URL) =>
  url.protocol === "https:" || (first.startsWith("http:") && isSafeAddress(url));

const hasDomainName = (address: string) => !/^(\[.*\]|[\d.]+)$/.test(new URL(address).hostname);

/** The quickest first; those that do not answer go, unless nobody does. */
export async function rankByReachability(
  sources: readonly UpdateSource[],
  probe: (source: UpdateSource) => Promise<boolean>,
): Promise<{ ranked: UpdateSource[]; summary: string }> {
  const probed = await Promise.all(
    sources.map(async (source) => {
      const startedAt = performance.now();
      const isReachable = await probe(source).catch(() => false);
      return { source, isReachable, ms: Math.round(performance.now() - startedAt) };
    }),
  );
  const reachable = probed.filter(({ isReachable }) => isReachable).sort((a, b) => a.ms - b.ms);
  const summary = probed.map(({ source, isReachable, ms }) => `${source.id}=${isReachable ? `${ms}ms` : "不可达"}`);
  return {
    ranked: reachable.length > 0 ? reachable.map(({ source }) => source) : [...sources],
    summary: summary.join(", "),
  };
}

export const NO_SOURCE = "所有更新源均不可用";

/**
 * Tries one source after the other, until an attempt gives something else than false, which means that this source has
 * nothing for us.
 */
export async function trySources<Result>(
  sources: readonly UpdateSource[],
  attempt: (source: UpdateSource) => Promise<Result | false>,
  failed: (source: UpdateSource, error: unknown) => void,
): Promise<Result | false> {
  const failures: string[] = [];
  let hasAnswered = false;
  for (const source of sources) {
    try {
      const result = await attempt(source);
      if (result !== false) return result;
      hasAnswered = true;
    } catch (error) {
      failures.push(`${source.label}: ${messageOf(error)}`);
      failed(source, error);
    }
  }
  if (hasAnswered) return false;
  throw new Error(failures.join("；") || NO_SOURCE);
}
