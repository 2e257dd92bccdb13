/** All that pages load goes through a proxy of ours, which decides where it may lead. */
import type { IncomingHttpHeaders } from "node:http";
import { isIP } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import type { SchemeRoute, WebPage, WebPageOptions } from "@riziro/desktop";
import { createHttpClient, explainFailure, type HttpClient } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";
import type { Certificates } from "./certificates";
import { startGuardProxy, type GuardProxy } from "./guard-proxy";
import { createLocalAccess } from "./local-access";
import { createNames, type FindAddresses } from "./names";
import { createOutsideAccess } from "./outside-access";
import { checkPartOfPage, isLocalOrPrivateHost, readPageAddress } from "./page-addresses";
import { guardPage } from "./page-guard";
import { bare, connectAlong, proxyRefusal, type Route, type Target } from "./routes";

export interface WebNetworkPorts {
  /** The proxy of the person. Throws when nobody can tell; then nothing is sent. */
  proxyAddress(): Promise<string | undefined>;
  /** Something of ours listens there, which no page may reach. */
  isOwnPort(port: number): boolean;
  /** To local files that pages may show. */
  previews: SchemeRoute;
  /** The address is that of a local file that the person lets reach the web. */
  isOnlinePreview(address: string): boolean;
  certificates: Pick<Certificates, "isRefused">;
  /** Our browsers get the login to the proxy of ours anew. */
  logInAgain(): Promise<void>;
  findAddresses?: FindAddresses;
}

interface WebNetwork {
  /** The proxy that every connection of the guests takes; starts when first needed. */
  proxy(): Promise<Required<Pick<WebPageOptions, "proxyAddress" | "proxyLogin">>>;
  /** What was typed, as the address that a page may have. Throws a sentence for the person otherwise. */
  checkPageAddress(text: string): Promise<string>;
  /**
   * Refuses what the page and its frames may not load, and lets them load the rest: nobody reaches this machine or its
   * network without. Resolves when the page may go anywhere.
   */
  guard(page: WebPage): Promise<void>;
  /** The page goes there for the person or an agent, and not by itself. */
  sends(page: WebPage, address: string): void;
  /** Throws when the page may not load what its link leads to. Afterwards the host may fetch it on this route. */
  checkLink(address: string, pageAddress: string): Promise<void>;
  /** For what the host itself fetches for a page. */
  readonly http: HttpClient;
  /** Why pages did not reach this address, in a sentence for the person. Undefined when they did, or never tried. */
  whyRefused(address: string): string | undefined;
  end(): Promise<void>;
}

const MOST_FAILURES = 200;
/** Some systems tell their proxy only through a program, and a page opens a hundred connections. */
const PROXY_KEPT_MS = 3000;
/** So long a page waits for an answer that it can do without. */
const NAME_PATIENCE_MS = 1000;

/** How pages of the web reach it, and what they do not. */
export function createWebNetwork(ports: WebNetworkPorts): WebNetwork {
  const { proxyAddress, isOwnPort, previews, isOnlinePreview, certificates, logInAgain, findAddresses } = ports;
  const addressesOf = createNames(findAddresses);
  const localAccess = createLocalAccess();
  const outsideAccess = createOutsideAccess();
  /** By place, the last one last. */
  const failures = new Map<string, string>();
  /** Where somebody has sent each page. */
  const goals = new WeakMap<WebPage, string>();
  let guardProxy: Promise<GuardProxy> | undefined;
  let personsProxy: { address: Promise<string | undefined>; until: number } | undefined;

  function currentProxy(): Promise<string | undefined> {
    const now = performance.now();
    if (!personsProxy || personsProxy.until < now) {
      personsProxy = { address: proxyAddress(), until: now + PROXY_KEPT_MS };
    }
    return personsProxy.address;
  }

  function failed(place: string, reason: string): void {
    failures.delete(place);
    failures.set(place, reason);
    if (failures.size > MOST_FAILURES) failures.delete(failures.keys().next().value!);
  }

  /** Whether this machine knows the names of the web. Behind a proxy it need not. */
  let findsNames = false;

  async function routeTo({ host, port }: Target, isEncrypted = true): Promise<Route> {
    if (previews.serves(host)) return { proxy: new URL(`http://${previews.proxyAddress}`), addresses: [] };
    if (isLocalOrPrivateHost(host)) {
      if (isOwnPort(port)) throw new Error("受管浏览器不能访问 Riziro 自己的服务。");
      return { addresses: await addressesOf(host) };
    }
    const proxy = await currentProxy();
    // Where names are known, a site could hide from us what its name means to the proxy.
    const isNeeded = !proxy || (!isEncrypted && findsNames);
    const found = addressesOf(host).catch(() => (isNeeded ? [] : undefined));
    const patience = () => pause(NAME_PATIENCE_MS, undefined, { ref: false });
    const addresses = await (isNeeded ? found : Promise.race([found, patience()]));
    if (addresses?.length === 0) throw new Error("受管浏览器无法确认目标网站的公网地址，请稍后重试。");
    if (addresses?.some(({ address }) => isLocalOrPrivateHost(address))) {
      throw new Error("受管浏览器拒绝访问解析到本机或私网的地址。");
    }
    findsNames ||= addresses !== undefined && isIP(host) === 0;
    return { proxy: proxy === undefined ? undefined : new URL(proxy), addresses: addresses ?? [] };
  }

  /** Remembers why a step failed. */
  async function noting<Result>(target: Target, step: () => Promise<Result>, explain = messageOf): Promise<Result> {
    try {
      return await step();
    } catch (error) {
      failed(placeName(target), explain(error));
      throw error;
    }
  }

  const proxyPorts = {
    logInAgain,
    routeTo: (target: Target, isEncrypted: boolean) =>
      noting(target, async () => {
        const place = placeName(target);
        failures.delete(place);
        if (!isLocalOrPrivateHost(target.host)) {
          if (!(await outsideAccess.mayReach(place))) throw new Error(notFromLocalFile);
        } else if (!localAccess.isOpen(place)) throw new Error(notFromPublic);
        return routeTo(target, isEncrypted);
      }),
    checkRequest(target: Target, address: string, headers: IncomingHttpHeaders) {
      if (!isLocalOrPrivateHost(target.host) || localAccess.mayAsk(placeName(target), address, headers)) return;
      failed(placeName(target), notFromPublic);
      throw new Error(notFromPublic);
    },
    connect: (route: Route, target: Target, isEncrypted: boolean) =>
      noting(
        target,
        () => connectAlong(route, target, isEncrypted),
        (error) => explained(error, route, target),
      ),
    loginRefused(route: Route, target: Target) {
      if (route.proxy) failed(placeName(target), explained(proxyRefusal(407), route, target));
    },
    checkSite: (route: Route, target: Target) =>
      noting(target, async () => {
        if (await certificates.isRefused(target, () => connectAlong(route, target))) throw new Error(knownAsStolen);
      }),
    tunnelCheckFor(target: Target) {
      const isLocal = isLocalOrPrivateHost(target.host);
      if (!isLocal && !outsideAccess.isGuarded()) return undefined;
      return (first: Buffer) =>
        noting(target, async () => {
          if (!isLocal) {
            if (!outsideAccess.mayEnter(first)) throw new Error(notFromLocalFile);
          } else if (!(await localAccess.mayEnter(placeName(target), first))) throw new Error(notFromPublic);
        });
    },
  };

  const isPreview = (address: string) => previews.serves(URL.parse(address)?.hostname ?? "");
  /** Whoever reaches the web finds nothing else of this machine than what it shows itself. */
  function checkPart(address: string, topAddress: string | undefined): void {
    const isOnline = topAddress !== undefined && isOnlinePreview(topAddress);
    if (!isOnline) return checkPartOfPage(address, topAddress);
    if (!isPreview(address)) checkPartOfPage(address, SOMEWHERE);
  }

  function allow(address: string): void {
    const url = new URL(address);
    url.hash = "";
    localAccess.allow(placeName(targetOf(url)), url.href);
  }

  async function proxy() {
    const { address, login } = await (guardProxy ??= startGuardProxy(proxyPorts));
    return { proxyAddress: address, proxyLogin: login };
  }
  async function proxyUrl(): Promise<string> {
    const { proxyAddress, proxyLogin } = await proxy();
    return `http://${proxyLogin.username}:${proxyLogin.password}@${proxyAddress}`;
  }
  const http = createHttpClient({
    proxyUrl(address) {
      outsideAccess.ask(placeAt(address));
      return proxyUrl();
    },
    proxiesThisMachine: true,
    userAgent: "Mozilla/5.0",
  });

  return {
    proxy,
    http,
    async checkPageAddress(text) {
      const url = readPageAddress(text);
      await routeTo(targetOf(url));
      return url.href;
    },
    guard: (page) =>
      guardPage(page, {
        allowed: allow,
        isPreview: (address) => isPreview(address) && !isOnlinePreview(address),
        checkPart,
        showsPreview: (isShown) => outsideAccess.shows(page, isShown),
        asked(address) {
          if (/^(http|ws)s?:/.test(address)) outsideAccess.ask(placeAt(address));
        },
        isSentTo: (address) => goals.get(page) === address && goals.delete(page),
        refused(address, reason) {
          const url = URL.parse(address);
          if (!url) return;
          const place = placeName(targetOf(url));
          failed(place, reason);
          if (/^wss?:$/.test(url.protocol)) localAccess.refuseSocket(place);
        },
      }),
    async checkLink(address, pageAddress) {
      checkPart(address, pageAddress);
      await routeTo(targetOf(readPageAddress(address)));
      allow(address);
    },
    sends: (page, address) => void goals.set(page, address),
    whyRefused(address) {
      const url = URL.parse(address);
      return url ? failures.get(placeName(targetOf(url))) : undefined;
    },
    async end() {
      await http.close();
      await (await guardProxy)?.end();
    },
  };
}

const SOMEWHERE = "https://web.invalid/";
const knownAsStolen = "受管浏览器拒绝访问：网站证书的密钥已被列入黑名单。";
const notFromPublic = "公网页面不得访问本机或私网子资源。";
const notFromLocalFile = "本地文件页面不得自行连接外部地址。";
const explained = (error: unknown, { proxy }: Route, target: Target) =>
  explainFailure(error, `http://${placeName(target)}`, proxy?.href).message;
const targetOf = ({ protocol, hostname, port }: URL): Target => ({
  host: bare(hostname),
  port: Number(port || (/^(https|wss):$/.test(protocol) ? 443 : 80)),
});
const placeAt = (address: string) => placeName(targetOf(new URL(address)));
const placeName = ({ host, port }: Target) => (host.includes(":") ? `[${host}]:${port}` : `${host}:${port}`);
