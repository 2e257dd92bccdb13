import { setTimeout as pause } from "node:timers/promises";
import type { DevToolsEvent, DevToolsSession } from "../../devtools";
import type { ProxyLogin } from "../../web-pages";
import type { Browser } from "../browser-process";

/** The proxy asks for its login whatever the address is. This one belongs to nobody. */
const anyAddress = "http://login.invalid/";
/** A browser that is to forget its logins does so a moment after it has told us. */
const FORGETTING_MS = 2000;

/**
 * The browser keeps the login that it has once got for its proxy, and shows it with every request: those of workers and
 * sockets too, for which nobody could answer. So it gets it before its first page shows anything.
 */
export async function logInToProxy(
  { pipe }: Browser,
  { proxyAddress, proxyLogin }: { proxyAddress: string; proxyLogin: ProxyLogin },
  openPage: () => Promise<DevToolsSession>,
): Promise<void> {
  const answered = new Set<string>();
  let current: Promise<void> | undefined;
  let isForgettingUntil = -Infinity;

  async function logIn(): Promise<void> {
    const page = await openPage();
    await page.send("Fetch.enable", { handleAuthRequests: true });
    await page.send("Page.navigate", { url: anyAddress });
    while (performance.now() < isForgettingUntil) {
      await pause(50);
      await page.send("Page.navigate", { url: anyAddress });
    }
    page.tell("Page.close");
  }
  const logInOnce = () => (current ??= logIn().finally(() => (current = undefined)));

  pipe.onEvent((event) => {
    if (forgetsLogins(event)) {
      isForgettingUntil = performance.now() + FORGETTING_MS;
      logInOnce().catch(() => {});
    }
    const { name, payload, sessionId = "" } = event;
    if (name === "Fetch.requestPaused" && payload.request.url === anyAddress) {
      pipe.session(sessionId).tell("Fetch.continueRequest", { requestId: payload.requestId });
    }
    if (name !== "Fetch.authRequired" || payload.authChallenge.source !== "Proxy") return;
    const { requestId, authChallenge } = payload;
    // An administrator's policy can lead to another proxy.
    const isOurs = authChallenge.origin === `http://${proxyAddress}` && !answered.has(requestId);
    answered.add(requestId);
    pipe.session(sessionId).tell("Fetch.continueWithAuth", {
      requestId,
      authChallengeResponse: isOurs ? { response: "ProvideCredentials", ...proxyLogin } : { response: "CancelAuth" },
    });
  });
  await logInOnce();
}

/** A site that signs somebody out can ask the browser to clear its cookies. Then that forgets every login, ours too. */
const forgetsLogins = ({ name, payload }: DevToolsEvent) =>
  name === "Network.responseReceivedExtraInfo" &&
  Object.keys(payload.headers).some((header) => header.toLowerCase() === "clear-site-data");
