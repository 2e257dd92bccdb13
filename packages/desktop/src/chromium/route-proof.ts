import type { PageTarget } from "./page-arrivals";

const LIMIT_MS = 15_000;

/**
 * Whether the browser's way to our pages ends at our server. An administrator's policy overrides the proxy that we
 * name, and then cookie and ticket would go to whoever listens on port 80. The browser itself says where it has
 * connected, so nobody in between can pass for us. Our answer has no content, and the page stays what it was.
 */
export async function reachesServer(page: PageTarget, proofAddress: string, serverAddress: string): Promise<boolean> {
  const { pipe } = page.browser;
  const session = pipe.session(page.sessionId);
  const outcome = Promise.withResolvers<boolean>();
  const timer = setTimeout(outcome.resolve, LIMIT_MS, false);
  const release = pipe.onEvent(({ name, payload, sessionId }) => {
    if (sessionId !== page.sessionId || name !== "Network.responseReceived") return;
    const { url, remoteIPAddress, remotePort } = payload.response;
    if (url === proofAddress) outcome.resolve(`${remoteIPAddress}:${remotePort}` === serverAddress);
  });
  session.tell("Network.enable", {});
  session.send("Page.navigate", { url: proofAddress }).then(() => outcome.resolve(false), outcome.reject); // after the answer, if there was one
  session.tell("Runtime.runIfWaitingForDebugger"); // nothing of ours is in it yet
  try {
    return await outcome.promise;
  } finally {
    clearTimeout(timer);
    release();
    session.tell("Network.disable");
  }
}
