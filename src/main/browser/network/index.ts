import type { Release, WebPage } from "@riziro/desktop";
import { startGuardProxy, type GuardProxy } from "./guard-proxy";
import { createNames, type FindAddresses } from "./names";
import { checkPartOfPage, isLocalOrPrivateHost, readPageAddress } from "./page-addresses";
import { bare, type Road, type Target } from "./roads";

export { isLocalOrPrivateHost };

export interface WebRoadPorts {
  /** The proxy of the person. Throws when nobody can tell; then nothing is sent. */
  proxyAddress(): Promise<string | undefined>;
  /** Something of ours listens there, which no page may reach. */
  isOwnPort(port: number): boolean;
  findAddresses?: FindAddresses;
}

export interface WebRoad {
  /** The proxy that every connection of the guests takes; starts when first needed. */
  proxyAddress(): Promise<string>;
  /** What was typed, as the address that a page may have. Throws a sentence for the person otherwise. */
  checkPageAddress(text: string): Promise<string>;
  /** Refuses what the page and its frames may not load. */
  guard(page: WebPage, topAddress: () => string | undefined): Release;
  /** The sentence for a load that has failed because this road refused it. */
  whyRefused(address: string): string | undefined;
  end(): Promise<void>;
}

/** How pages of the web reach it, and what they do not. */
export function createWebRoad({ proxyAddress, isOwnPort, findAddresses }: WebRoadPorts): WebRoad {
  const addressesOf = createNames(findAddresses);
  /** Why a place was refused when a page last wanted to go there. */
  const refusals = new Map<string, string>();
  let guardProxy: Promise<GuardProxy> | undefined;

  /** Throws a sentence for the person when no page may go there. */
  async function roadTo({ host, port }: Target): Promise<Road> {
    if (isLocalOrPrivateHost(host)) {
      if (isOwnPort(port)) throw new Error("受管浏览器不能访问 Riziro 自己的服务。");
      return { addresses: await addressesOf(host) };
    }
    const proxy = await proxyAddress();
    // Behind a proxy this machine need not know the name.
    const addresses = await addressesOf(host).catch(() => (proxy ? undefined : []));
    if (addresses?.length === 0) throw new Error("受管浏览器无法确认目标网站的公网地址，请稍后重试。");
    if (addresses?.some(({ address }) => isLocalOrPrivateHost(address))) {
      throw new Error("受管浏览器拒绝访问解析到本机或私网的地址。");
    }
    return { proxy: proxy === undefined ? undefined : new URL(proxy), addresses: addresses ?? [] };
  }

  async function roadForPage(target: Target): Promise<Road> {
    const place = placeName(target);
    refusals.delete(place);
    try {
      return await roadTo(target);
    } catch (error) {
      refusals.set(place, (error as Error).message);
      if (refusals.size > 200) refusals.delete(refusals.keys().next().value!);
      throw error;
    }
  }

  return {
    async proxyAddress() {
      guardProxy ??= startGuardProxy(roadForPage);
      return (await guardProxy).address;
    },
    async checkPageAddress(text) {
      const url = readPageAddress(text);
      await roadTo(targetOf(url));
      return url.href;
    },
    guard: (page, topAddress) =>
      page.onEvent(({ name, payload, sessionId }) => {
        if (name !== "Fetch.requestPaused") return;
        const session = sessionId === undefined ? page.devtools : page.sessionOf(sessionId);
        const { requestId, request, resourceType } = payload;
        try {
          if (resourceType !== "Document") checkPartOfPage(request.url, topAddress());
          session.tell("Fetch.continueRequest", { requestId });
        } catch {
          session.tell("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
        }
      }),
    whyRefused: (address) => {
      const url = URL.parse(address);
      return url ? refusals.get(placeName(targetOf(url))) : undefined;
    },
    async end() {
      await (await guardProxy)?.end();
    },
  };
}

const targetOf = ({ protocol, hostname, port }: URL): Target => ({
  host: bare(hostname),
  port: Number(port || (protocol === "https:" ? 443 : 80)),
});
const placeName = ({ host, port }: Target) => `${host}:${port}`;
