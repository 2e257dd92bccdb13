import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { WebPageOptions, WebPages } from "../../web-pages";
import { createBackgroundBrowser, type BackgroundBrowser } from "../background-browser";
import type { Browser } from "../browser-process";
import { openEmptyPage } from "../hidden-pages";
import type { PageServer } from "../page-server";
import { createWebPage } from "./web-page";

export interface WebPagesOptions {
  /** Holds a folder for each profile. */
  folder: string;
  idleMs: number;
  start(profileDirectory: string, proxyAddress: string): Promise<Browser>;
  admitView: PageServer["admitView"];
}

export function createWebPages({ folder, idleMs, start, admitView }: WebPagesOptions) {
  const browsers = new Map<string, BackgroundBrowser>();
  let lastNumber = 0;

  function folderOf(profile: string): string {
    if (!/^[\w-]{1,100}$/.test(profile)) throw new Error(`无效的浏览器资料名：${profile}`);
    return join(folder, profile);
  }

  function browserOf({ profile, proxyAddress }: WebPageOptions): BackgroundBrowser {
    const known = browsers.get(profile);
    if (known) return known;
    const directory = folderOf(profile);
    const browser = createBackgroundBrowser(() => start(directory, proxyAddress), idleMs);
    browsers.set(profile, browser);
    return browser;
  }

  async function endBrowser(profile: string): Promise<void> {
    const browser = browsers.get(profile);
    browsers.delete(profile);
    await browser?.end();
  }

  const pages: WebPages = {
    async open(options) {
      const { browser, release } = await browserOf(options).use();
      try {
        const page = createWebPage(`web-${++lastNumber}`, await openEmptyPage(browser), admitView);
        page.onClosed(release);
        await page.begin();
        return page;
      } catch (error) {
        release();
        throw error;
      }
    },
    async forget(profile) {
      await endBrowser(profile);
      await rm(folderOf(profile), { recursive: true, force: true, maxRetries: 5 });
    },
  };
  return { pages, end: () => Promise.all([...browsers.keys()].map(endBrowser)) };
}
