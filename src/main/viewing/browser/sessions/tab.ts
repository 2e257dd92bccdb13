/**
 * One page of a session's browser. It outlives its live page: when that is gone, the next who needs it gets a new one
 * with the last address.
 */
import type { DesktopWindow, OpenedWebPage, WebPage } from "@riziro/desktop";
import { diskReason } from "@riziro/shared";
import type { BrowserDialog, BrowserTabState, UserQuestion } from "@riziro/shared/messages";
import { createReferences, type References } from "../actions/references";
import { until, within } from "../page/limits";
import { PAGE_IS_CLOSED, type LivePage } from "../page/live-page";
import type { PagePorts } from "../page/page-ports";
import { answerOf, outcomeOf, questionOf, waitsForPerson } from "../page/page-question";
import { connect, type Connection } from "./connection";
import { randomName } from "./ledger";
import { createNavigation, type Navigation } from "./navigation";
import { createSteps } from "./steps";
import type { Step } from "./trail";

export interface BrowserTab extends Pick<Navigation, "load" | "go"> {
  readonly tabId: string;
  readonly state: Readonly<BrowserTabState>;
  change(patch: Partial<BrowserTabState>): void;
  /** What the agent could not do because only the person can, and what they have told its page. It hears that once. */
  leftToPerson: string | undefined;
  /** Files that the person gets from its page just now. */
  readonly downloads: Set<string>;
  /** What the agent has seen of it. */
  readonly references: References;
  /** While an agent works in it. */
  readonly isOperated: boolean;
  /** Somebody has last looked at it or done something there. */
  readonly usedAt: number;
  /** The person goes to an address or a step in the history, whatever the page does now. */
  leaveFor(goal: string | Step): Promise<void>;
  /** The person does something with the page, and whatever an agent does there ends. */
  run<Result>(step: (page: LivePage) => Promise<Result>): Promise<Result>;
  /** The agent does, after whatever else is done there. Unless it only reads, it waits for who types there. */
  runForAgent<Result>(
    step: (page: LivePage, signal: AbortSignal) => Promise<Result>,
    signal: AbortSignal,
    options?: { onlyReads: boolean },
  ): Promise<Result>;
  /** Resolves when nobody types in the page. */
  isFree(signal: AbortSignal): Promise<void>;
  /** Ends whatever goes on there. An agent that works there hears why, and has to look anew. */
  stop(reason?: string): void;
  /** The rest of a slow page may come later. */
  loaded(signal?: AbortSignal): Promise<void>;
  /** Takes address, title and history over from the page. */
  refresh(): Promise<void>;
  livePage(): Promise<LivePage>;
  /** Undefined while nobody needs it. */
  readonly live: LivePage | undefined;
  /** For the one window that shows it. Undefined while there is no live page. */
  ticketFor(window: DesktopWindow): string | undefined;
  /** Whether a page with unsaved input asks the person before it goes. Then it closes itself, or stays. */
  asksBeforeClosing(): Promise<boolean>;
  /** Gives its live page back, which comes again when somebody needs it. */
  rest(): void;
  close(): void;
}

export interface TabOptions {
  openedByAgent: boolean;
  /** The tab's live page is there already. */
  opened?: OpenedWebPage;
}

export interface TabListener {
  /** What windows see of the tab is different now. */
  changed(): void;
  /** The tab's live page has come or gone. */
  pageChanged(): void;
  /** A page is there that has loaded nothing yet. */
  pageBegun(page: WebPage): void;
  /** The page has opened another one. */
  opened(page: OpenedWebPage): void;
  /** The page has closed itself, and wants no other in its place. */
  left(): void;
  /** The page asks something: so does its agent, of whoever it works for. Undefined when nobody has answered there. */
  asks(question: UserQuestion, signal: AbortSignal): Promise<string | undefined>;
}

export const emptyPage: Omit<BrowserTabState, "tabId" | "openedByAgent" | "audible"> = {
  url: "",
  title: "",
  loading: false,
  visible: false,
  canGoBack: false,
  canGoForward: false,
  zoomFactor: 1,
  translated: false,
  loadError: null,
};

/** A browser may have to start first. */
const CONNECT_LIMIT_MS = 60_000;
const LOAD_PATIENCE_MS = 4000;
const CLOSE_PATIENCE_MS = 700;
const CLOSE_TRIES = 3;
/** Whoever writes a long text rests now and then. */
const WRITING_LIMIT_MS = 120_000;

export function createTab(
  { openedByAgent, opened }: TabOptions,
  pages: PagePorts & { profile: string },
  listener: TabListener,
): BrowserTab {
  const tabId = `tab-${Date.now()}-${randomName(6)}`;
  let state: BrowserTabState = {
    ...emptyPage,
    tabId,
    openedByAgent,
    loading: opened !== undefined,
    audible: false,
  };
  let connection: Connection | undefined;
  let isClosed = false;
  /** The tab's page has shown nothing and become a file, whose end takes the tab along. */
  let isFile = false;
  let usedAt = performance.now();
  let leftToPerson: string | undefined;
  const references = createReferences();
  const steps = createSteps();
  const navigation = createNavigation({ ...pages, state: () => state, change });

  function change(patch: Partial<BrowserTabState>): void {
    if (Object.entries(patch).every(([field, value]) => state[field as keyof BrowserTabState] === value)) return;
    if ("visible" in patch) usedAt = performance.now();
    state = { ...state, ...patch };
    listener.changed();
  }

  async function askElsewhere(dialog: BrowserDialog, signal: AbortSignal) {
    const question = questionOf(dialog);
    while (question) {
      const said = await listener.asks(question, signal);
      const answer = said === undefined ? undefined : answerOf(dialog, question, said);
      // Neither yes nor no: they are asked once more.
      if (said === undefined || answer) return answer;
    }
    return undefined;
  }

  async function refresh(): Promise<void> {
    if (connection?.live) await navigation.refresh(connection.live);
  }

  function connected(given: OpenedWebPage | undefined): Connection {
    if (given) navigation.expect(given.address);
    return connect(
      { ...pages, opened: given },
      {
        begun(page) {
          page.onDownload(() => (isFile = !state.url));
          listener.pageBegun(page);
        },
        opened: listener.opened,
        async ready(page) {
          listener.pageChanged();
          if (state.zoomFactor !== 1) await page.web.setZoom(state.zoomFactor);
          const { address } = navigation;
          if (given) {
            // The page may have loaded before anybody listened.
            const { result } = await page.web.devtools.send("Runtime.evaluate", { expression: "document.readyState" });
            change({ loading: result.value !== "complete" });
            await refresh();
          } else if (address) {
            // A page whose address does not load says so, and can go elsewhere.
            await navigation.load(page, address).catch(() => {});
          }
        },
        moved(isNewDocument, failure) {
          if (isNewDocument) {
            isFile = false;
            references.invalidate();
            change({ translated: false, find: null, lacks: null });
            navigation.moved(failure);
          }
          void refresh();
        },
        loading(loading) {
          navigation.loading(loading);
          if (!loading) void refresh();
        },
        refusedPart: () => change({ lacks: pages.refusedTo(connection?.live?.arrivedAt ?? "") }),
        titled: () => void refresh(),
        heard: (audible) => change({ audible }),
        dialog(dialog) {
          change({ dialog });
          // The site that asks for the login has given no page yet.
          if (dialog?.type === "login") void refresh();
        },
        asks: askElsewhere,
        answered(dialog, given) {
          if (steps.isAgentAtWork && ["alert", "confirm", "prompt"].includes(dialog.type))
            leftToPerson = outcomeOf(dialog, given);
        },
        asksForFile() {
          if (steps.isAgentAtWork) leftToPerson = "网页要求选择文件，没有选择。请让用户在浏览器里自己点击并选择。";
        },
        unsure: references.invalidate,
        ended(byItself) {
          connection = undefined;
          references.invalidate();
          navigation.ended();
          if (isClosed) return;
          change({ loading: isFile, visible: false, audible: false, find: null, dialog: null });
          listener.pageChanged();
          if (byItself && !isFile) listener.left();
        },
      },
    );
  }

  async function livePage(): Promise<LivePage> {
    if (isClosed) throw new Error(PAGE_IS_CLOSED);
    if (!connection) {
      change({ loadError: null });
      connection = connected(opened);
      opened = undefined;
    }
    try {
      return await connection.page;
    } catch (error) {
      const reason = diskReason(error);
      // What only the protocol says helps nobody.
      if (!isFile) change({ loadError: /\p{Script=Han}/u.test(reason) ? reason : "浏览器页面接入失败。" });
      throw error;
    }
  }

  /** A page that does not answer any more is ended, and another one takes its place. */
  async function answeringPage(): Promise<LivePage> {
    await (await livePage()).recovered();
    return livePage();
  }

  async function pageToWorkIn(signal?: AbortSignal): Promise<LivePage> {
    const page = await within(answeringPage(), { step: "打开网页", ms: CONNECT_LIMIT_MS, signal });
    // Whoever it works for has been asked, wherever they are.
    if (signal && page.dialogs.isAskedElsewhere) await page.answered(signal);
    if (page.dialogs.pending) throw new Error(waitsForPerson(page.dialogs.pending));
    return page;
  }

  async function isFree(signal: AbortSignal): Promise<void> {
    if (await until(() => !connection?.live?.web.isBusy, WRITING_LIMIT_MS, signal)) return;
    throw new Error("用户一直在这个网页里输入，所以没有动它。请稍后再试，或用 BrowserNewTab 在自己的标签页里继续。");
  }

  function stop(reason?: string): void {
    steps.endAgents(reason);
    references.invalidate();
    connection?.live?.dialogs.cancel();
    connection?.live?.web.devtools.tell("Page.stopLoading");
  }

  return {
    tabId,
    downloads: new Set(),
    get leftToPerson() {
      return leftToPerson;
    },
    set leftToPerson(words) {
      leftToPerson = words;
    },
    get state() {
      return state;
    },
    change,
    references,
    get isOperated() {
      return steps.isAgentAtWork;
    },
    get usedAt() {
      return usedAt;
    },
    run: (step) => steps.byPerson(async () => step(await pageToWorkIn())),
    runForAgent: (step, stop, { onlyReads } = { onlyReads: false }) =>
      steps.byAgent(
        async (signal) => {
          const page = await pageToWorkIn(signal);
          if (!onlyReads) page.web.operate(true);
          try {
            return await step(page, signal);
          } finally {
            if (!onlyReads) page.web.operate(false);
            usedAt = performance.now();
          }
        },
        stop,
        onlyReads ? async () => {} : isFree,
      ),
    isFree,
    stop,
    leaveFor(goal) {
      stop();
      return steps.byPerson(async () => {
        const page = await livePage();
        if (await page.answers()) {
          return typeof goal === "number" ? navigation.go(page, goal) : navigation.load(page, goal);
        }
        // The next document would have to wait for it.
        const address = navigation.leaveFor(goal);
        connection?.end();
        change({ url: address });
        await livePage();
        if (state.loadError) throw new Error(state.loadError);
      });
    },
    load: navigation.load,
    go: navigation.go,
    async loaded(signal) {
      await until(() => !state.loading || Boolean(state.dialog), LOAD_PATIENCE_MS, signal);
      await refresh();
    },
    refresh,
    livePage,
    get live() {
      return connection?.live;
    },
    ticketFor: (window) => connection?.ticketFor(window),
    async asksBeforeClosing() {
      const page = connection?.live;
      if (!page) return false;
      if (page.dialogs.pending) return page.dialogs.pending.type === "beforeunload";
      const { stays } = page.dialogs;
      const hasAsked = () => page.dialogs.pending !== null || page.dialogs.stays > stays;
      const isDecided = () => page.web.isClosed || hasAsked();
      // Whoever has just chosen to stay would lose the page: the browser forgets the wish until its last question has gone.
      for (let tries = 0; tries < CLOSE_TRIES && !isDecided(); tries++) {
        page.web.devtools.tell("Page.close");
        await until(isDecided, CLOSE_PATIENCE_MS);
      }
      return hasAsked();
    },
    rest: () => connection?.end(),
    close() {
      isClosed = true;
      steps.endAgents(PAGE_IS_CLOSED);
      connection?.end();
    },
  };
}
