/**
 * One page of a session's browser. It outlives its live page: when that is gone, the next who needs it gets a new one
 * with the last address.
 */
import { randomBytes } from "node:crypto";
import type { DesktopWindow, WebPage } from "@riziro/desktop";
import type { BrowserTabState } from "@riziro/shared/messages";
import { assertGoesOn, within } from "../page/limits";
import { createLivePage, type LivePage } from "../page/live-page";

export interface TabPorts {
  openPage(): Promise<WebPage>;
  /** What windows see of the tab is different now. */
  changed(): void;
  /** Its live page has come or gone. */
  pageChanged(): void;
  visited(page: { url: string; title: string }): void;
}

export interface BrowserTab {
  readonly tabId: string;
  readonly state: Readonly<BrowserTabState>;
  change(patch: Partial<BrowserTabState>): void;
  /** While an agent works in it. */
  readonly isOperated: boolean;
  /** Works on the live page, after whatever else does so. With a signal it is an agent's work. */
  run<Result>(operation: (page: LivePage) => Promise<Result>, agentSignal?: AbortSignal): Promise<Result>;
  load(page: LivePage, address: string, signal?: AbortSignal): Promise<void>;
  /** Takes address, title and history over from the page. */
  refresh(): Promise<void>;
  livePage(): Promise<LivePage>;
  stopLoading(): void;
  /** For the one window that shows it. Undefined while there is no live page. */
  ticketFor(window: DesktopWindow): string | undefined;
  close(): void;
}

const ATTACH_LIMIT_MS = 15_000;

export function createTab({ openedByAgent }: { openedByAgent: boolean }, ports: TabPorts): BrowserTab {
  const tabId = `tab-${Date.now()}-${parseInt(randomBytes(5).toString("hex"), 16).toString(36).slice(-6).padStart(6, "0")}`;
  let state: BrowserTabState = {
    ...{ tabId, openedByAgent, url: "", title: "", loading: false, visible: false, audible: false },
    ...{ canGoBack: false, canGoForward: false, zoomFactor: 1, translated: false, loadError: null },
  };
  let requestedAddress: string | undefined;
  let attaching: Promise<LivePage> | undefined;
  let live: LivePage | undefined;
  let view: { window: DesktopWindow; ticket: string } | undefined;
  let tail: Promise<unknown> = Promise.resolve();
  let operations = 0;
  let isClosed = false;

  function change(patch: Partial<BrowserTabState>): void {
    if (Object.entries(patch).every(([field, value]) => state[field as keyof BrowserTabState] === value)) return;
    state = { ...state, ...patch };
    ports.changed();
  }

  async function attach(): Promise<LivePage> {
    const web = await ports.openPage();
    web.onClosed(detach);
    const page = await createLivePage(web, {
      moved(isNewDocument) {
        if (isNewDocument) change({ translated: false, loadError: null });
        void refresh();
      },
      loading(loading) {
        change({ loading });
        if (!loading) void refresh();
      },
    });
    if (isClosed) {
      web.close();
      throw new Error("浏览器页面已关闭。");
    }
    live = page;
    ports.pageChanged();
    const address = state.url || requestedAddress;
    if (address) await load(page, address);
    return page;
  }

  function detach(): void {
    [live, attaching, view] = [undefined, undefined, undefined];
    if (isClosed) return;
    change({ loading: false, visible: false, audible: false });
    ports.pageChanged();
  }

  async function livePage(): Promise<LivePage> {
    attaching ??= attach();
    const attempt = attaching;
    try {
      return await attempt;
    } catch (error) {
      if (attaching === attempt) {
        attaching = undefined;
        change({ loadError: error instanceof Error && error.message ? error.message : "浏览器页面接入失败。" });
      }
      throw error;
    }
  }

  async function load(page: LivePage, address: string, signal?: AbortSignal): Promise<void> {
    requestedAddress = address;
    change({ loading: true, loadError: null });
    try {
      await page.load(address, signal);
    } catch (error) {
      change({ loading: false, loadError: error instanceof Error ? error.message : String(error) });
      throw error;
    }
  }

  async function refresh(): Promise<void> {
    const page = live;
    const history = await page?.web.devtools.send("Page.getNavigationHistory").catch(() => undefined);
    if (!history || live !== page) return;
    const { currentIndex, entries } = history;
    const { url = "", title = "" } = entries[currentIndex] ?? {};
    if ((!url || url === "about:blank") && !requestedAddress) return;
    const isFailure = url.startsWith("chrome-error://");
    change({
      ...(url && !isFailure && { url }),
      title: title || (isFailure ? "页面加载失败" : "未命名页面"),
      canGoBack: currentIndex > 0 && entries[currentIndex - 1]?.url !== "about:blank",
      canGoForward: currentIndex < entries.length - 1,
    });
    if (/^https?:/.test(state.url) && !isFailure) ports.visited(state);
  }

  function inOrder<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = tail.then(operation);
    tail = result.catch(() => {});
    return result;
  }

  return {
    tabId,
    get state() {
      return state;
    },
    change,
    get isOperated() {
      return operations > 0;
    },
    run: (operation, signal) =>
      inOrder(async () => {
        assertGoesOn(signal);
        const page = await within(livePage(), { step: "打开网页", ms: ATTACH_LIMIT_MS, signal });
        assertGoesOn(signal);
        if (isClosed) throw new Error("浏览器页面已关闭。");
        if (!signal) return operation(page);
        operations += 1;
        try {
          return await operation(page);
        } finally {
          operations -= 1;
        }
      }),
    load,
    refresh,
    livePage,
    stopLoading: () => live?.web.devtools.tell("Page.stopLoading"),
    ticketFor(window) {
      if (!live) return undefined;
      if (view?.window !== window) view = { window, ticket: live.web.createViewTicket() };
      return view.ticket;
    },
    close() {
      isClosed = true;
      live?.web.close();
    },
  };
}
