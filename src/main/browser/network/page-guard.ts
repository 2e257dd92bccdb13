/** What a page may load depends on the page: none of the public web reaches this machine or its network. */
import type { WebPage } from "@riziro/desktop";
import { checkPartOfPage } from "./page-addresses";

/** Only requests that look like local ones are held and judged. All others cost nothing. */
const localHosts = [
  ...["localhost", "*.localhost", "*.local", "[", "0.", "10.", "127.", "169.254.", "172.", "192.168."],
  ...["22?.", "23?.", "24?.", "25?."],
];
const patterns = localHosts.flatMap((host) => [{ urlPattern: `*://${host}*` }, { urlPattern: `*@${host}*` }]);

export interface PageGuardPorts {
  allowed(address: string): void;
  refused(address: string, reason: string): void;
}

export async function guardPage(page: WebPage, { allowed, refused }: PageGuardPorts): Promise<void> {
  let topAddress: string | undefined;

  function mayLoad(address: string, isTop = false): boolean {
    try {
      if (!isTop) checkPartOfPage(address, topAddress);
      allowed(address);
      return true;
    } catch (error) {
      refused(address, (error as Error).message);
      return false;
    }
  }

  page.onEvent(({ name, payload, sessionId }) => {
    if (name === "Page.frameNavigated" && !payload.frame.parentId) topAddress = payload.frame.url;
    // These are not held, but the proxy asks what became of them.
    if (name === "Network.webSocketCreated") mayLoad(payload.url);
    if (name !== "Fetch.requestPaused") return;
    const { requestId, request, resourceType, frameId } = payload;
    const devtools = sessionId === undefined ? page.devtools : page.sessionOf(sessionId);
    const isTop = resourceType === "Document" && frameId === page.mainFrameId;
    if (mayLoad(request.url, isTop)) devtools.tell("Fetch.continueRequest", { requestId });
    else devtools.tell("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
  });

  // All of it is said at once: a page that another one has opened answers only when it goes on.
  await page.prepareParts(async ({ kind, devtools }) => {
    await Promise.all([
      devtools.send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      // The requests of most workers are their frame's.
      devtools.send("Fetch.enable", { patterns }).catch((error: unknown) => {
        if (kind !== "worker") throw error;
      }),
    ]);
  });
}
