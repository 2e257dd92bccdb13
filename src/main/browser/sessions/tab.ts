/**
 * One page of a session's browser. It outlives its live page: when that is gone, the next who needs it gets a new one
 * with the last address.
 */
import type { DesktopWindow, WebPage } from "@riziro/desktop";
import type { BrowserTabState } from "@riziro/shared/messages";
import { createReferences, type References } from "../actions/references";
import { assertGoesOn, pause, within } from "../page/limits";
import { createLivePage, WAITS_FOR_PERSON, type LivePage, type PageListener } from "../page/live-page";
import { randomName } from "./ledger";

/** A page that another one has opened. It waits until somebody starts it. */
export interface OpenedPage {
  page: WebPage;
  address: string;
  start(): void;
}

export interface TabPorts {
  openPage(): Promise<WebPage>;
  /** Before the page goes anywhere. */
  guardPage(page: WebPage): Promise<unknown>;
  /** The page has opened another one. */
  opened(page: OpenedPage): void;
  /** What windows see of the tab is different now. */
  changed(): void;
  /** Its live page has come or gone. */
  pageChanged(): void;
  /** The page has closed itself, and wants no other in its place. */
  left(): void;
  visited(page: { url: string; title: string }): void;
  /** What the person's own file is called that the address shows. */
  localFileAt(address: string): string | undefined;
  readVisitor(): Promise<string>;
  /** Why the page could not be loaded, when we have refused it ourselves. */
  whyRefused(address: string): string | undefined;
  /** A page is there that has loaded nothing yet. */
  attached(page: WebPage): void;
}

export interface BrowserTab {
  /** What the page has offered to the agent. Only the person can save it, so the agent has to hear of it. */
  offeredFile: string | undefined;
  readonly tabId: string;
  readonly state: Readonly<BrowserTabState>;
  change(patch: Partial<BrowserTabState>): void;
  /** While an agent works in it. */
  readonly isOperated: boolean;
  /** What the agent has seen of it. */
  readonly references: References;
  /** Works on the live page, after whatever else does so. With a signal it is an agent's work. */
  run<Result>(operation: (page: LivePage) => Promise<Result>, agentSignal?: AbortSignal): Promise<Result>;
  load(page: LivePage, address: string, signal?: AbortSignal): Promise<void>;
  /** Back, forward, or the same page once more. */
  go(page: LivePage, step: -1 | 0 | 1, signal?: AbortSignal): Promise<void>;
  /** The rest of a slow page may come later. */
  loaded(signal?: AbortSignal): Promise<void>;
  /** Takes address, title and history over from the page. */
  refresh(): Promise<void>;
  livePage(): Promise<LivePage>;
  /** Undefined while nobody needs it. */
  readonly live: LivePage | undefined;
  /** Its page stands still, and nobody knows any more what it shows. */
  stop(): void;
  /** For the one window that shows it. Undefined while there is no live page. */
  ticketFor(window: DesktopWindow): string | undefined;
  /** Gives its live page back, which comes again when somebody needs it. */
  rest(): void;
  close(): void;
}

/** A browser may have to start first. */
const ATTACH_LIMIT_MS = 60_000;
const LOAD_PATIENCE_MS = 4000;

export interface TabOptions {
  openedByAgent: boolean;
  /** Its live page is there already. */
  opened?: OpenedPage;
}

export function createTab({ openedByAgent, opened }: TabOptions, ports: TabPorts): BrowserTab {
  const tabId = `tab-${Date.now()}-${randomName(6)}`;
  let state: BrowserTabState = {
    tabId,
    openedByAgent,
    url: "",
    title: "",
    loading: opened !== undefined,
    visible: false,
    audible: false,
    canGoBack: false,
    canGoForward: false,
    zoomFactor: 1,
    translated: false,
    loadError: null,
  };
  let requestedAddress: string | undefined;
  let waiting = opened;
  let attaching: Promise<LivePage> | undefined;
  /** The page that is live, or becomes so. */
  let current: WebPage | undefined;
  let live: LivePage | undefined;
  let view: { window: DesktopWindow; ticket: string } | undefined;
  let tail: Promise<unknown> = Promise.resolve();
  let operations = 0;
  let isClosed = false;
  const references = createReferences();

  function change(patch: Partial<BrowserTabState>): void {
    if (Object.entries(patch).every(([field, value]) => state[field as keyof BrowserTabState] === value)) return;
    state = { ...state, ...patch };
    ports.changed();
  }

  async function attach(): Promise<LivePage> {
    const given = waiting;
    waiting = undefined;
    const web = given?.page ?? (await ports.openPage());
    current = web;
    web.onClosed((byItself) => {
      if (current !== web) return;
      detach();
      // One that has shown nothing has become a file, whose end takes the tab along.
      if (byItself && state.url) ports.left();
    });
    try {
      return await join(web, given);
    } catch (error) {
      web.close();
      throw error;
    }
  }

  async function join(web: WebPage, given: OpenedPage | undefined): Promise<LivePage> {
    web.onAudible((audible) => change({ audible }));
    web.onOpened(ports.opened);
    web.onTitled(() => void refresh());
    const guarded = ports.guardPage(web);
    ports.attached(web);
    if (given) {
      requestedAddress = given.address;
      // Only now does it answer. What it was told before holds from its beginning.
      given.start();
    }
    await guarded;
    const listener: PageListener = {
      moved(isNewDocument, failure) {
        if (isNewDocument) {
          references.invalidate();
          const refusal = failure && requestedAddress && ports.whyRefused(requestedAddress);
          change({ translated: false, loadError: refusal || failure || null, find: null });
        }
        void refresh();
      },
      loading(loading) {
        change({ loading });
        if (!loading) void refresh();
      },
      dialog: (dialog) => change({ dialog }),
      unsure: references.invalidate,
    };
    const page = await createLivePage(web, listener, ports.readVisitor);
    if (isClosed || web.isClosed) throw new Error("浏览器页面已关闭。");
    live = page;
    ports.pageChanged();
    if (given) {
      // It may have loaded before anybody listened.
      const { result } = await web.devtools.send("Runtime.evaluate", { expression: "document.readyState" });
      change({ loading: result.value !== "complete" });
      await refresh();
      return page;
    }
    const address = state.url || requestedAddress;
    // A page whose address does not load says so, and can go elsewhere.
    if (address) await load(page, address).catch(() => {});
    return page;
  }

  function detach(): void {
    [current, live, attaching, view] = [undefined, undefined, undefined, undefined];
    references.invalidate();
    if (isClosed) return;
    change({ loading: false, visible: false, audible: false, find: null, dialog: null });
    ports.pageChanged();
  }

  async function livePage(): Promise<LivePage> {
    attaching ??= attach();
    const attempt = attaching;
    try {
      return await attempt;
    } catch (error) {
      if (!live) {
        if (attaching === attempt) attaching = undefined;
        change({ loadError: error instanceof Error && error.message ? error.message : "浏览器页面接入失败。" });
      }
      throw error;
    }
  }

  async function load(page: LivePage, address: string, signal?: AbortSignal): Promise<void> {
    requestedAddress = address;
    change({ loading: true, loadError: null, localFile: null });
    try {
      await page.load(address, signal);
    } catch (error) {
      const refusal = ports.whyRefused(address);
      const failure = refusal ? new Error(refusal) : error;
      change({ loading: false, loadError: failure instanceof Error ? failure.message : String(failure) });
      throw failure;
    }
  }

  async function refresh(): Promise<void> {
    const page = live;
    const history = await page?.web.devtools.send("Page.getNavigationHistory").catch(() => undefined);
    if (!history || live !== page) return;
    const { currentIndex, entries } = history;
    const { url = "", title = "" } = entries[currentIndex] ?? {};
    if ((!url || url === "about:blank") && !requestedAddress) return;
    const isFailure = state.loadError !== null || url.startsWith("chrome-error://");
    const fileName = ports.localFileAt(url);
    if (fileName !== state.localFile?.name) {
      change({ localFile: fileName === undefined ? null : { name: fileName, readOnly: true } });
    }
    change({
      ...(url && !url.startsWith("chrome-error://") && { url }),
      title: isFailure ? "页面加载失败" : title || fileName || "未命名页面",
      canGoBack: currentIndex > 0 && entries[currentIndex - 1]?.url !== "about:blank",
      canGoForward: currentIndex < entries.length - 1,
    });
    if (/^https?:/.test(state.url) && !isFailure && fileName === undefined) ports.visited(state);
  }

  async function loaded(signal?: AbortSignal): Promise<void> {
    const end = Date.now() + LOAD_PATIENCE_MS;
    while (state.loading && !state.dialog && Date.now() < end) await pause(10, signal);
    await refresh();
  }

  async function go(page: LivePage, step: -1 | 0 | 1, signal?: AbortSignal): Promise<void> {
    const { send } = page.commands({ signal });
    if (step === 0) await send("Page.reload");
    else {
      const { currentIndex, entries } = await send("Page.getNavigationHistory");
      const entry = entries[currentIndex + step];
      if (!entry || entry.url === "about:blank") {
        throw new Error(`当前标签没有可${step < 0 ? "后退" : "前进"}的导航记录。`);
      }
      await send("Page.navigateToHistoryEntry", { entryId: entry.id });
    }
    change({ loading: true });
  }

  function inOrder<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = tail.then(operation);
    tail = result.catch(() => {});
    return result;
  }

  return {
    tabId,
    offeredFile: undefined,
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
        if (page.dialogs.pending) throw new Error(WAITS_FOR_PERSON);
        if (!signal) return operation(page);
        operations += 1;
        try {
          return await operation(page);
        } finally {
          operations -= 1;
        }
      }),
    references,
    load,
    loaded,
    go,
    refresh,
    livePage,
    get live() {
      return live;
    },
    stop() {
      live?.dialogs.cancel();
      references.invalidate();
      live?.web.devtools.tell("Page.stopLoading");
    },
    ticketFor(window) {
      if (!live) return undefined;
      if (view?.window !== window) view = { window, ticket: live.web.createViewTicket() };
      return view.ticket;
    },
    rest: () => live?.web.close(),
    close() {
      isClosed = true;
      live?.web.close();
    },
  };
}
