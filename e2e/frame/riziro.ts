import { readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { chromium, type Browser, type Page } from "playwright-core";
import { patienceMs } from "../../tools/testing/patience.mjs";
import { startHostProcess, type HostOptions, type HostProcess } from "./host-process";
import { until } from "./until";

const PORT_FILE = "DevToolsActivePort";

/** The running application: its host and the real pages in its windows. */
export interface Riziro extends HostProcess {
  /** The pages of all windows that are open now. */
  windows(): Page[];
  /** The first window, once it can be used. */
  mainWindow(): Promise<Page>;
}

export async function startRiziro(options: HostOptions = {}): Promise<Riziro> {
  const host = startHostProcess(options);
  try {
    const browser = await attach(host);
    const windows = () => browser.contexts().flatMap((context) => context.pages());
    return {
      ...host,
      windows,
      mainWindow: () => firstWindow(windows),
    };
  } catch (error) {
    await host.end();
    throw new Error(`Riziro did not start.\n${host.log()}`, { cause: error });
  }
}

async function firstWindow(windows: () => Page[]): Promise<Page> {
  const page = await until("the main window can be used", async () => {
    const [first] = windows();
    return first && (await isUsable(first)) && first;
  });
  await moveAgain(page);
  await reachWithPointer(page);
  return page;
}

/** For one that is just ending, and starts again by itself. */
export const windowAfterRestart = async (riziro: Pick<HostProcess, "root">): Promise<Page> =>
  firstWindowOf(await browserAfterRestart(riziro));

/** For one whose page never can be used. The next browser can be there already, and the last one still. */
export function browserAfterRestart({ root }: Pick<HostProcess, "root">): Promise<Browser> {
  const profile = path.join(root, "application/browser");
  return until("the next browser answers", () => {
    const address = addressIn(profile);
    const isNext = address !== undefined && address !== lastAddresses.get(profile);
    return isNext && connectToBrowser(profile).catch(() => undefined);
  });
}

/** For one whose page has crashed: Playwright never speaks with such a page again, though the browser loads it anew. */
export const windowAfterCrash = async ({ root }: Pick<HostProcess, "root">): Promise<Page> =>
  firstWindowOf(await connectToBrowser(path.join(root, "application/browser")));

/** Windows that open over others are there already. */
const firstWindowOf = (browser: Browser) =>
  firstWindow(() =>
    browser.contexts().flatMap((context) => context.pages().filter((page) => !page.url().includes("?window="))),
  );

/** The page has said that it is ready, and nothing covers it any more. */
export const isUsable = (page: Page): Promise<boolean> =>
  page
    .evaluate(() => !document.querySelector("#boot-sheet") && document.querySelector("#root")?.hasChildNodes() === true)
    .catch(() => false); // Its document is just being replaced.

/** The desktop asked for a start without motion. What a test looks at moves as it does for most people. */
async function moveAgain(page: Page): Promise<void> {
  const move = (each: Page) => each.emulateMedia({ reducedMotion: "no-preference" });
  page.context().on("page", (later) => void move(later).catch(() => {})); // It can have closed already.
  await move(page);
}

/**
 * Now and then the browser holds back the first pointer events that DevTools sends to a new window, until a later one
 * comes. A hand never stops moving; a test that waits for its first click would wait for ever.
 */
export async function reachWithPointer(page: Page): Promise<void> {
  await until("the window takes the pointer", () =>
    Promise.race([page.mouse.move(0, 0).then(() => true), wait(500, false, { ref: false })]),
  );
}

async function attach(host: HostProcess): Promise<Browser> {
  let hasEnded = false;
  void host.exit.then(() => (hasEnded = true));
  const browser = await attachToBrowser(path.join(host.root, "application/browser"), () => {
    if (hasEnded) throw new Error("The host has ended.");
  });
  for (const context of browser.contexts()) {
    context.setDefaultTimeout(patienceMs);
    // Without a listener Playwright would answer for the host when a page asks whether it may be left.
    context.on("dialog", () => {});
  }
  return browser;
}

/**
 * Attaches to a browser that is just starting with this profile and a DevTools port of the system's choice. It may be left
 * alone for a while at first: a browser that is watched notes more about the code of its pages, and takes longer.
 */
export async function attachToBrowser(profile: string, check = () => {}, aloneMs = 0): Promise<Browser> {
  rmSync(path.join(profile, PORT_FILE), { force: true }); // left by an earlier browser
  await wait(aloneMs);
  await until("the browser tells its port", () => {
    check();
    return addressIn(profile);
  });
  return connectToBrowser(profile);
}

/** Of each profile that of the browser in which a test has been last. */
const lastAddresses = new Map<string, string>();

async function connectToBrowser(profile: string): Promise<Browser> {
  const address = addressIn(profile)!;
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${Number.parseInt(address)}`, { noDefaults: true });
  lastAddresses.set(profile, address);
  return browser;
}

/** Its port, and a name that no other browser has. */
function addressIn(profile: string): string | undefined {
  try {
    return /^\d+\n.+/.exec(readFileSync(path.join(profile, PORT_FILE), "utf8"))?.[0];
  } catch {
    return undefined;
  }
}
