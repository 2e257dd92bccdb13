/*
 * Keeps one browser handle for each profile and opens web pages through it. The first open of a
 * profile starts its browser along with downloads, page tracking and, where they apply, clipboard
 * and proxy login; these parts are then looked up by browser for every further page. Each page
 * takes a use of its browser and gives it back on closing. An opening that takes too long ends the
 * browser and is tried again in a new one.
 */
import { join } from "node:path";
import { removePatiently } from "../../files";
import type { WebPageOptions, WebPages } from "../../runtime/web-pages";
import { createBackgroundBrowser, type BackgroundBrowser } from "../browser/background-browser";
import type { Browser } from "../browser/browser-process";
import type { AskedFiles } from "../file-chooser";
import type { PageTarget } from "../browser/page-arrivals";
import type { PageServer } from "../page-server";
import type { TakeStrayPage } from "../browser/stray-pages";
import { createBrowserPages, type BrowserPages } from "./browser-pages";
import { createBrowserDownloads, type BrowserDownloads } from "./downloads";
import { createBrowserClipboard, type BrowserClipboard } from "./clipboard";
import { logInToProxy, type ProxyLoginKeeper } from "./proxy-login";
import { createWebPage, type OpenWebPage, type PageLook } from "./web-page";

/** A browser and the density of the pictures that it draws. */
interface WebBrowser {
  readonly browser: Browser;
  readonly density: number;
}

interface WebPagesOptions {
  /** Holds a folder for each profile. */
  folder: string;
  idleMs: number;
  start(profileDirectory: string, proxyAddress: string): Promise<WebBrowser>;
  admitView: PageServer["admitView"];
  takeStrayPage?: TakeStrayPage;
  look: PageLook;
  /** Asks the person for files that a page wants to have. */
  chooseFiles(asked: AskedFiles & { title: string }): Promise<string[]>;
}

interface Running {
  density: number;
  browserPages: BrowserPages;
  clipboard: BrowserClipboard | undefined;
  downloads: BrowserDownloads;
  login: ProxyLoginKeeper | undefined;
}

/** A browser that cannot open a page by then hangs, and takes all its pages along. */
const OPEN_LIMIT_MS = 20_000;

export function createWebPages({
  folder,
  idleMs,
  start,
  admitView,
  takeStrayPage = () => false,
  chooseFiles,
  look,
}: WebPagesOptions) {
  // The options of the first open count: until the profile is forgotten or everything ends, a
  // later open with another proxy address or login gets the browser set up with the former ones.
  const profiles = new Map<string, BackgroundBrowser>();
  // Filled before the start callback returns its browser, which is why open may take the entry for
  // granted.
  const running = new WeakMap<Browser, Running>();
  const logins = new Set<ProxyLoginKeeper>();
  let lastNumber = 0;

  function folderOf(profile: string): string {
    // The name becomes a folder, so one such as "../x", which join would lead out of the parent
    // folder, is refused.
    if (!/^[\w-]{1,100}$/.test(profile)) throw new Error(`无效的浏览器资料名：${profile}`);
    return join(folder, profile);
  }

  function browserOf({ profile, proxyAddress, proxyLogin }: WebPageOptions): BackgroundBrowser {
    const known = profiles.get(profile);
    if (known) return known;
    const directory = folderOf(profile);
    const started = createBackgroundBrowser(async () => {
      const { browser, density } = await start(directory, proxyAddress);
      // Comes before any page can open, so that no download begins while the folder is still being
      // emptied or the browser has not been told where to put files.
      const downloads = await createBrowserDownloads(browser, join(directory, "riziro-downloads"));
      const browserPages = await createBrowserPages(browser, takeStrayPage);
      const login = proxyLogin && logInToProxy(browser, { proxyAddress, proxyLogin }, browserPages.openUnseen);
      login?.first.catch(() => {}); // whoever opens a page hears it
      const clipboard =
        process.platform === "linux" ? createBrowserClipboard(browser, browserPages.openUnseen) : undefined;
      running.set(browser, { density, browserPages, clipboard, downloads, login });
      if (login) keepLogin(browser, login);
      return browser;
    }, idleMs);
    profiles.set(profile, started);
    return started;
  }

  function keepLogin({ ended }: Browser, login: ProxyLoginKeeper): void {
    logins.add(login);
    void ended.then(() => logins.delete(login));
  }

  async function endBrowser(profile: string): Promise<void> {
    const browser = profiles.get(profile);
    // Taken off the map before the wait, so that an open in the meantime does not get the browser
    // that is ending.
    profiles.delete(profile);
    await browser?.end();
  }

  const pages: WebPages = {
    async open(options) {
      const users = browserOf(options);
      const { browser, release } = await users.use();
      const ports = { ...running.get(browser)!, admitView, chooseFiles, look, adopt };

      // Numbers run across all profiles, so two pages never share an id. The use is granted later,
      // when the page may already be closed; then it is released at once. Without a use the page
      // is closed.
      function adopt(target: PageTarget): OpenWebPage {
        const page = createWebPage(`web-${++lastNumber}`, target, ports);
        // A page keeps its browser running.
        users.use().then(
          ({ release }) => (page.isClosed ? release() : page.onClosed(release)),
          () => page.close(),
        );
        return page;
      }

      let isStuck = false;
      // Counts from when the browser is there, and covers opening the page, its begin and the
      // first proxy login. Ending the browser makes a pending opening fail, and isStuck tells the
      // catch below that this failure calls for another try, which has 20 seconds of its own.
      const timer = setTimeout(() => {
        isStuck = true;
        console.warn("[网页] 浏览器不再回应，已重新启动");
        void browser.end();
      }, OPEN_LIMIT_MS);
      try {
        const page = adopt(await ports.browserPages.open());
        await Promise.all([page.begin(), ports.login?.first]);
        page.start();
        return page;
      } catch (error) {
        if (!isStuck) throw error;
        await browser.ended;
        return pages.open(options);
      } finally {
        clearTimeout(timer);
        // Holds the browser only during the opening; the page has asked for its own use by then.
        release();
      }
    },
    async logInAgain() {
      // One login that fails neither stops the others nor makes this call fail.
      await Promise.allSettled([...logins].map((login) => login.again()));
    },
    async forget(profile) {
      // The browser goes first, as a running one would still write into the folder.
      await endBrowser(profile);
      await removePatiently(folderOf(profile));
    },
  };
  return { pages, end: () => Promise.all([...profiles.keys()].map(endBrowser)) };
}
