import { setTimeout as delay } from "node:timers/promises";
import type { PageTarget } from "./page-arrivals";
import { startAddress } from "./page-server";

const LIMIT_MS = 15_000;

/**
 * Whether the browser's way to our pages ends at our server. An administrator's policy overrides the proxy that we
 * name, and then cookie and ticket would go to whoever listens on port 80. The browser itself says where it has
 * connected, so nobody in between can pass for us. It asks for the empty page that the window begins with: one that
 * has got no document yet would be white.
 */
export async function reachesServer(page: PageTarget, serverAddress: string): Promise<boolean> {
  const { pipe } = page.browser;
  const session = pipe.session(page.sessionId);
  let isOurServer = false;
  const release = pipe.onEvent(({ name, payload, sessionId }) => {
    if (sessionId !== page.sessionId || name !== "Network.responseReceived") return;
    const { url, remoteIPAddress, remotePort } = payload.response;
    if (url === startAddress) isOurServer = `${remoteIPAddress}:${remotePort}` === serverAddress;
  });
  session.tell("Network.enable", {});
  const navigated = session.send("Page.navigate", { url: startAddress }); // answered after the server has, if it does
  session.tell("Runtime.runIfWaitingForDebugger"); // nothing of ours is in it yet
  try {
    await Promise.race([navigated, delay(LIMIT_MS, undefined, { ref: false })]);
    return isOurServer;
  } finally {
    release();
    session.tell("Network.disable");
  }
}
