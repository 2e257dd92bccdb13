/** What agents do in pages of the web, in a real browser and without the rest of the application. */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { findBrowser, startBrowser } from "@riziro/desktop/chromium";
import { createWebPages } from "@riziro/desktop/chromium/web-pages";
import { buildSync } from "esbuild";
import { createBrowserActions, type BrowserActions, type Target } from "../../src/main/viewing/browser/actions";
import type { LivePage } from "../../src/main/viewing/browser/page/live-page";
import { createSessionBrowser } from "../../src/main/viewing/browser/sessions/session-browser";
import { pageVisitorBundle } from "../build/bundles.mjs";
import { startLoopbackProxy } from "../loopback-proxy";
import { removeFolder } from "./remove-folder";

export interface AgentBrowser {
  readonly actions: BrowserActions;
  readonly target: Target;
  /** What the person sees. */
  shownPage(): Promise<LivePage>;
  close(): Promise<void>;
}

/**
 * The browser, its pages and the actions are real; what the application would decide or ask a
 * person is replaced by fixed answers.
 */
export async function startAgentBrowser(): Promise<AgentBrowser> {
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-agent-browser-"));
  // Bundled in memory, with nothing written to disk; `readVisitor` hands out the text.
  const [visitor] = buildSync({ ...pageVisitorBundle(), write: false }).outputFiles!;
  const proxy = await startLoopbackProxy();
  const webPages = createWebPages({
    folder,
    idleMs: 60_000,
    admitView: () => ({ ticket: "", end: () => {} }),
    chooseFiles: async () => [],
    look: { isDark: () => false, onChanged: () => () => {} },
    // Called with the profile and proxy to use. A browser must be installed, as its path is taken
    // for granted.
    async start(profileDirectory, proxyAddress) {
      const options = { profileDirectory, proxyAddress, isHeadless: true, density: 1 };
      return { browser: await startBrowser(findBrowser().path!, options), density: 1 };
    },
  });
  const nothing = () => {};
  // Shared by the session and the actions, so both see the same rules: no page is held back,
  // addresses pass unchanged, and nothing is refused.
  const pages = {
    // Every page gets the loopback proxy, which must therefore outlive the browser.
    openPage: (profile: string) => webPages.pages.open({ profile, proxyAddress: proxy.address }),
    guardPage: async () => {},
    checkAddress: async (address: string) => address,
    sends() {},
    whyRefused: () => undefined,
    localFileAt: () => undefined,
    wordsIn: async () => undefined,
    // Gives the file's raw bytes as text, one character for each, not the words a reader would
    // see: the bytes 25 50 44 46 become `%PDF`.
    wordsOfPdf: async (pdf: Buffer) => pdf.toString("latin1"),
    refusedTo: () => null,
    visited: nothing,
    readVisitor: async () => visitor!.text,
  };
  const session = createSessionBrowser({ sessionId: "test", profile: "test" }, pages, {
    changed: nothing,
    pageChanged: nothing,
    pageBegun: nothing,
    selected: nothing,
    // Nobody is watching, and a question to the person resolves at once without an answer.
    isLookedAt: () => false,
    asks: () => Promise.resolve(undefined),
  });
  return {
    actions: createBrowserActions({ ...pages, session: () => session, assertRiskAcknowledged: nothing }),
    target: { signal: new AbortController().signal },
    // Looks up the shown tab on each call, so a page obtained earlier may no longer be the shown
    // one.
    shownPage: () => session.shownTab().livePage(),
    // The order matters: the session ends before the pages it uses, the browser before its proxy,
    // and the folder goes last, since the web pages were given it to work in.
    async close() {
      session.close();
      await webPages.end();
      proxy.close();
      await removeFolder(folder);
    },
  };
}
