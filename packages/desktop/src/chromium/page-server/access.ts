import { randomBytes } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";
import { isSameSecret } from "../../network/same-secret";
import { appHost, appOrigin } from "./addresses";

const cookieName = "riziro";

/** Who may reach the app's own origin: only our own browser, and there only the app's own pages. */
interface AppAccess {
  readonly cookies: readonly { url: string; name: string; value: string }[];
  mayLoad(headers: IncomingHttpHeaders): boolean;
  /** Speaking takes more than loading: browsers name the origin of whoever speaks, and it must be ours. */
  maySpeak(headers: IncomingHttpHeaders): boolean;
}

export function createAppAccess(): AppAccess {
  const secret = randomBytes(32).toString("hex");

  function mayLoad(headers: IncomingHttpHeaders): boolean {
    const { host, origin, cookie = "" } = headers;
    const site = headers["sec-fetch-site"];
    return (
      host === appHost &&
      (origin === undefined || origin === appOrigin) &&
      // "none" is the browser itself opening the window.
      (site === undefined || site === "same-origin" || site === "none") &&
      cookie.split("; ").some((pair) => isSameSecret(pair, `${cookieName}=${secret}`))
    );
  }

  return {
    cookies: [{ url: `${appOrigin}/`, name: cookieName, value: secret }],
    mayLoad,
    maySpeak: (headers) => headers.origin === appOrigin && mayLoad(headers),
  };
}
