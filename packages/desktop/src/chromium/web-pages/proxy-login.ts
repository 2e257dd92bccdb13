import { setTimeout as pause } from "node:timers/promises";
import type { DevToolsEvent, DevToolsSession } from "../../devtools";
import type { ProxyLogin } from "../../runtime/web-pages";
import type { Browser } from "../browser/browser-process";

/** The proxy asks for its login whatever the address is. This one belongs to nobody. */
const anyAddress = "http://login.invalid/";
/** A browser that is to forget its logins does so a moment after it has told us. */
const FORGETTING_MS = 2000;

export interface ProxyLoginKeeper {
  /** Resolves when the browser has it for the first time. */
  readonly first: Promise<void>;
  /** Resolves when the browser has got it anew. */
  again(): Promise<void>;
}

/**
 * The browser keeps the login that it has once got for its proxy, and shows it with every request: those of workers and
 * sockets too, for which nobody could answer. So it gets it before its first page shows anything.
 */
export function logInToProxy(
  { pipe }: Browser,
  { proxyAddress, proxyLogin }: { proxyAddress: string; proxyLogin: ProxyLogin },
  openPage: () => Promise<DevToolsSession>,
): ProxyLoginKeeper {
  const answered = new Set<string>();
  /** Requests for a login. Each needs a page that is opened after it: the login of an earlier one may be forgotten by now. */
  const waiting: (() => void)[] = [];
  let current: Promise<void> | undefined;
  let isForgettingUntil = -Infinity;

  async function logIn(): Promise<void> {
    const page = await openPage();
    await page.send("Fetch.enable", { handleAuthRequests: true });
    for (;;) {
      const served = waiting.splice(0);
      await page.send("Page.navigate", { url: anyAddress });
      for (const serve of served) serve();
      if (waiting.length > 0) continue;
      if (performance.now() > isForgettingUntil) break;
      await pause(50);
    }
    page.tell("Page.close");
  }
  const logInOnce = () => (current ??= logIn().finally(() => (current = undefined)));
  async function again(): Promise<void> {
    const served = new Promise<void>((serve) => waiting.push(serve));
    await Promise.race([served, logInOnce()]);
  }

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
  return { first: logInOnce(), again };
}

/** A site that signs somebody out can ask the browser to clear its cookies. Then that forgets every login, ours too. */
const forgetsLogins = ({ name, payload }: DevToolsEvent) =>
  name === "Network.responseReceivedExtraInfo" &&
  Object.keys(payload.headers).some((header) => header.toLowerCase() === "clear-site-data");
