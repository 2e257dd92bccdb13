/**
 * macOS hands links, documents and clicks in the Dock to a program and not to a profile. So what is meant for the
 * person's browser also reaches ours, when both are the same program.
 */
import { startDetached } from "../../processes";
import { startAddress } from "../page-server";

interface StrayPagePorts {
  platform: NodeJS.Platform;
  browserPath: string;
  /** The person has had our windows before them for a while. */
  isInFront(): Promise<boolean>;
  /** The person has called for us. */
  onCalled(): void;
}

/** Takes a page that the browser has opened by itself; its caller closes it. False when a page or we have opened it. */
export type TakeStrayPage = (page: { url: string; openerId?: string }) => boolean;

export function createStrayPages({ platform, browserPath, isInFront, onCalled }: StrayPagePorts): TakeStrayPage {
  async function handOn(addresses: readonly string[]): Promise<void> {
    // Who clicks on the browser's icon with Riziro before them means the browser.
    if (addresses.length > 0 || (await isInFront())) await startOwnBrowser(browserPath, addresses);
    else onCalled();
  }

  return ({ url, openerId }) => {
    // A window that a page opens has an opener or begins without an address.
    if (platform !== "darwin" || openerId || !url || url === "about:blank" || url.startsWith(startAddress))
      return false;
    handOn(/^(https?|file):/.test(url) ? [url] : []).catch((error: unknown) =>
      console.warn("[浏览器] 无法转给系统浏览器:", error),
    );
    return true;
  };
}

/** Started without our profile, the program finds the person's running browser or becomes it. */
async function startOwnBrowser(browserPath: string, addresses: readonly string[]): Promise<void> {
  const application = /^.+?\.app(?=\/Contents\/MacOS\/)/.exec(browserPath)?.[0];
  // By the system, which would otherwise ask for the camera in our name.
  if (application) await startDetached("open", ["-n", "-a", application, "--args", ...addresses]);
  else await startDetached(browserPath, addresses);
}
