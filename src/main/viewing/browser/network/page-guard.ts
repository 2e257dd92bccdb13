/** What a page may load depends on the page: none of the public web reaches this machine or its network. */
import { hostname } from "node:os";
import type { DevToolsSession, WebPage } from "@riziro/desktop";
import type { Protocol } from "devtools-protocol";
import { until } from "../page/limits";
import { isLocalAddress } from "./page-addresses";

/** Only requests that look like local ones are held and judged. All others cost nothing. */
const localHosts = [
  "localhost",
  "*.localhost",
  "*.local",
  "[",
  "0.",
  "10.",
  "100.",
  "127.",
  "169.254.",
  "172.",
  "192.",
  "22?.",
  "23?.",
  "24?.",
  "25?.",
  "ip6-",
  hostname(),
];
const patterns = [
  ...localHosts.flatMap((host) => [{ urlPattern: `*://${host}*` }, { urlPattern: `*@${host}*` }]),
  // Documents are few, and where a page goes next matters too.
  { urlPattern: "*", resourceType: "Document" as const },
];

const PRESSED = "riziroPressed";
const PRESSED_MS = 3000;
const NEWS_MS = 1000;
const MOST_MAKERS = 1000;

/** In a world of our own, where the page cannot press for the person. */
const watchPresses = (devtools: DevToolsSession) => [
  hearPresses(devtools),
  devtools.send("Page.addScriptToEvaluateOnNewDocument", {
    worldName: "riziro-guard",
    source: `for (const kind of ["mousedown", "mouseup", "keydown"])
      addEventListener(kind, (event) => event.isTrusted && ${PRESSED}(""), true)`,
  }),
];

const hearPresses = (devtools: DevToolsSession) =>
  devtools.send("Runtime.addBinding", { name: PRESSED, executionContextName: "riziro-guard" });

interface PageGuardPorts {
  allowed(address: string): void;
  refused(address: string, reason: string): void;
  /** Throws when a page under the top address may not load this. */
  checkPart(address: string, topAddress: string | undefined): void;
  /** The page shows a local file, and can read what lies beside it. */
  isPreview(address: string): boolean;
  /** The page begins to show a local file, or has ended that. */
  showsPreview(isShown: boolean): void;
  /** A page that shows no local file asks for something there. */
  asked(address: string): void;
  /** The page is on its way there for the person or an agent, and not by itself. True only once. */
  isSentTo(address: string): boolean;
}

export async function guardPage(page: WebPage, ports: PageGuardPorts): Promise<void> {
  const { allowed, refused, checkPart, isPreview, showsPreview, asked, isSentTo } = ports;
  let topAddress: string | undefined;
  /** A document may come, and we have not heard of it yet. */
  let isMoving = false;
  /** Of requests to this machine and its network: under which top address they were made. */
  const makers = new Map<string, string | undefined>();
  let pressedAt = -Infinity;

  /** The requests of a new document can overtake the news of it. What the document itself tells comes in order. */
  async function topAddressOf(networkId = ""): Promise<string | undefined> {
    if (isMoving) await until(() => !isMoving || makers.has(networkId), NEWS_MS);
    const address = makers.has(networkId) ? makers.get(networkId) : topAddress;
    makers.delete(networkId);
    return address;
  }

  /** As a part of the page under that address; without one as the page itself. */
  function mayLoad(address: string, part?: { of: string | undefined }): boolean {
    try {
      if (part) checkPart(address, part.of);
      allowed(address);
      return true;
    } catch (error) {
      refused(address, (error as Error).message);
      return false;
    }
  }

  /**
   * An address can carry away what a local page has read, and so can the page's own name and address, which go along. So
   * such a page leads out of itself only when the person clicks.
   */
  const mayLeave = (address: string) =>
    !topAddress || !isPreview(topAddress) || isPreview(address) || performance.now() - pressedAt < PRESSED_MS;

  /** While it moves, the old document may still ask. One without an address of its own can be a local file's. */
  function isFromWeb(documentAddress = ""): boolean {
    const from = isMoving ? documentAddress : (topAddress ?? "");
    return /^https?:/.test(from) && !isPreview(from);
  }

  page.onClosed(() => showsPreview(false));
  page.onEvent(({ name, payload, sessionId }) => {
    if (name === "Network.requestWillBeSent" && isFromWeb(payload.documentURL)) asked(payload.request.url);
    if (name === "Network.requestWillBeSent" && payload.type !== "Document" && isLocalAddress(payload.request.url)) {
      makers.set(payload.requestId, topAddress);
      if (makers.size > MOST_MAKERS) makers.delete(makers.keys().next().value!);
    }
    if (name === "Page.frameNavigated" && !payload.frame.parentId) {
      isMoving = false;
      topAddress = payload.frame.url;
      showsPreview(isPreview(topAddress));
    }
    // A document in another process knows nothing of the binding. That of an opened page may be there unannounced.
    if (name === "Page.frameNavigated" || name === "Page.domContentEventFired") {
      hearPresses(page.devtools).catch(() => {});
    }
    if (name === "Runtime.bindingCalled" && payload.name === PRESSED) pressedAt = performance.now();
    // Web sockets are not held, but the proxy asks what became of them.
    if (name === "Network.webSocketCreated") {
      mayLoad(payload.url, { of: topAddress });
      if (isFromWeb()) asked(payload.url);
    }
    // A service worker may answer for the page, and asks its site itself.
    if (name === "Page.frameStartedNavigating" && payload.frameId === page.mainFrameId) mayLoad(payload.url);
    if (name === "Fetch.requestPaused") void judge(payload, sessionId);
  });

  async function judge(paused: Protocol.Fetch.RequestPausedEvent, sessionId: string | undefined): Promise<void> {
    const { requestId, request, resourceType, frameId, redirectedRequestId, networkId } = paused;
    const devtools = sessionId === undefined ? page.devtools : page.sessionOf(sessionId);
    const isTop = resourceType === "Document" && frameId === page.mainFrameId;
    if (!mayLoad(request.url, isTop ? undefined : { of: await topAddressOf(networkId) })) {
      return devtools.tell("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
    }
    // From a local page on, every step is held here.
    if (isTop) devtools.tell("Network.setBypassServiceWorker", { bypass: isPreview(request.url) });
    const isSent = isTop && isSentTo(request.url + (request.urlFragment ?? ""));
    if (!isTop || redirectedRequestId || isSent || mayLeave(request.url)) {
      if (isTop) {
        isMoving = true;
        if (isPreview(request.url)) showsPreview(true);
        asked(request.url);
      }
      return devtools.tell("Fetch.continueRequest", { requestId });
    }
    console.warn("[受管浏览器] 本地文件页面试图自行打开外部地址，已阻止");
    // The page stays as it is.
    devtools.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  }

  // All of it is said at once: a page that another one has opened answers only when it goes on.
  await page.prepareParts(async ({ kind, devtools }) => {
    // A service worker answers this only when it runs.
    devtools.tell("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
    await Promise.all([
      ...(kind === "page" ? watchPresses(devtools) : []),
      // The requests of most workers are their frame's.
      devtools.send("Fetch.enable", { patterns, handleAuthRequests: true }).catch((error: unknown) => {
        if (kind !== "worker") throw error;
      }),
    ]);
  });
}
