/** A page of the web while it lives, and what the tab and the agent's actions need to know of it. */
import type { DevToolsSession, WebPage } from "@riziro/desktop";
import type { Protocol } from "devtools-protocol";
import { followDialogs, type DialogListener, type PageDialogs } from "./dialogs";
import {
  framesOf,
  createVisits,
  type PageFrame,
  type SoughtElement,
  type VisitElement,
  type VisitPage,
} from "./frames";
import { BrowserTimeoutError, OperationAbortedError, pause, within } from "./limits";
import { waitsForPerson } from "./page-question";

export const COMMAND_LIMIT_MS = 15_000;
const AGENT_LOAD_LIMIT_MS = 18_000;
/** Some sites are slow, and a person can stop them. */
const PERSON_LOAD_LIMIT_MS = 120_000;
const ANSWERS_MS = 3000;
const HISTORY_LIMIT_MS = 2000;
/** So long a step may wait for the person to answer the page, unless they are asked where they are. */
const ANSWER_LIMIT_MS = 60_000;
const RECOVERY_LIMIT_MS = 8000;

/** Here nobody would be asked. Sites that miss these functions offer an upload or a download, which work. */
const WITHHELD = `for (const name of ["showOpenFilePicker", "showSaveFilePicker", "showDirectoryPicker"]) delete globalThis[name];
  delete globalThis.MediaDevices?.prototype.getDisplayMedia;`;

export const PAGE_IS_CLOSED = "浏览器页面已关闭。";

/** The page is the same as before, as the person wants it. */
export class StaysError extends Error {}
const STAYS = "网页里有没保存的内容，用户选择留在这个网页，没有离开。";
const MAY_STAY = "网页里有没保存的内容，正在问用户要不要离开，还没有回答。现在仍是原来的网页。";

const failures: readonly [sign: RegExp, words: string][] = [
  [/NAME_NOT_RESOLVED/, "找不到这个网站，请检查网址是否写对。"],
  [/INTERNET_DISCONNECTED|NETWORK_CHANGED/, "网络已断开，请检查网络连接。"],
  [
    /CONNECTION_(REFUSED|RESET|CLOSED|FAILED)|ADDRESS_UNREACHABLE|EMPTY_RESPONSE|TUNNEL|PROXY/,
    "连接不上这个网站，它可能没有运行。",
  ],
  [/TIMED_OUT/, "网站太久没有回应，请稍后重试。"],
  [/ERR_CERT_/, "网站的证书不可信，这里不能打开。确认网站可靠后，可以用系统浏览器打开。"],
  [/ERR_SSL_/, "无法与网站建立安全连接。"],
  [/TOO_MANY_REDIRECTS/, "网站不停地跳转，没有给出页面。"],
  [/INVALID_RESPONSE|INVALID_HTTP/, "网站没有给出有效的内容。"],
  [/CACHE_MISS/, "这个页面是提交表单后得到的，现在已经过期。要再看到它，需要重新提交表单。"],
  [/UNSAFE_PORT/, "浏览器不打开这个端口，它属于别的服务。"],
  [/BLOCKED/, "这个页面被阻止打开。"],
];
const failureOf = (code: string) =>
  failures.find(([sign]) => sign.test(code))?.[1] ?? (code ? `页面导航失败（${code}）` : "页面导航失败");

/** Commands to a page or frame, each under a limit. */
export type PageCommands = Pick<DevToolsSession, "send">;

interface CommandOptions {
  signal?: AbortSignal | undefined;
  ms?: number;
  /** The session of a frame; that of the page when absent. */
  session?: DevToolsSession;
}

export interface LivePage {
  readonly web: WebPage;
  readonly mainFrame: PageFrame;
  readonly dialogs: PageDialogs;
  readonly requests: {
    readonly started: number;
    /** Without streams of news, which never end. */
    readonly pending: number;
    /** When a request has last begun or ended. */
    readonly changedAt: number;
  };
  /** How many other pages and files it has begun to give. */
  readonly given: number;
  /** Whose document is there. Undefined while none has come, or only the browser's own notice of a failure. */
  readonly arrivedAt: string | undefined;
  /** The document has come for a form, which loading it again would send once more. */
  readonly isFormAnswer: boolean;
  commands(options?: CommandOptions): PageCommands;
  /** Without those of other sites that take longer than `partMs` to answer. */
  frames(signal?: AbortSignal, partMs?: number): Promise<PageFrame[]>;
  /** Work with our script in a frame. */
  visit(frame: PageFrame, signal?: AbortSignal): VisitPage;
  visitElement(element: SoughtElement, signal?: AbortSignal): VisitElement;
  /** By this name the browser itself knows an element; undefined when it is gone. */
  objectId(element: SoughtElement, signal?: AbortSignal): Promise<string | undefined>;
  /** Resolves when it is known whether a page that did not answer still lives. */
  recovered(): Promise<void>;
  /** A page that hangs, or asks the person without end, cannot go anywhere. */
  answers(): Promise<boolean>;
  /** Where it was and is. The browser knows that even of a page that hangs. */
  history(): Promise<Protocol.Page.GetNavigationHistoryResponse>;
  /** Resolves when the person has answered what the page asks. Throws when they stay in it, and while they may. */
  answered(signal: AbortSignal, staysBefore?: number): Promise<void>;
  /** Resolves when the page has begun to show the address; the rest of it may still be loading. */
  load(address: string, signal?: AbortSignal): Promise<void>;
}

export interface PageListener extends DialogListener {
  /** Address, title or history are others now. With a failure there is no page but the browser's own notice. */
  moved(isNewDocument: boolean, failure?: string): void;
  loading(isLoading: boolean): void;
  /** The page may not load something from elsewhere, by its own rules. */
  refusedPart(): void;
  /** The page wants the person to choose one of their files. */
  asksForFile(): void;
  /** Nobody knows any more what the page shows. */
  unsure(): void;
}

export async function createLivePage(
  web: WebPage,
  listener: PageListener,
  readVisitor: () => Promise<string>,
): Promise<LivePage> {
  const { devtools } = web;
  const mainFrame: PageFrame = { frameId: web.mainFrameId, parent: undefined, devtools };
  const visits = createVisits(readVisitor);
  const frameSessions = new Map<string, DevToolsSession>();
  const pendingRequests = new Set<string>();
  let startedRequests = 0;
  let requestsChangedAt = -Infinity;
  let given = 0;
  /** Why the latest document did not come. */
  let lastFailure = "";
  /** Documents that answer a form. */
  const formAnswers = new Set<string>();
  let documentId = "";
  let arrivedAt: string | undefined;
  let recovery: Promise<void> | undefined;
  let nextDocument = Promise.withResolvers<void>();

  web.onEvent(({ name, payload, sessionId }) => {
    switch (name) {
      case "Page.frameNavigated":
        visits.forget(payload.frame.id);
        if (payload.frame.id !== mainFrame.frameId) return;
        pendingRequests.clear();
        return begin(payload.frame);
      case "Page.navigatedWithinDocument":
        if (payload.frameId !== mainFrame.frameId) return;
        arrivedAt = payload.url;
        return listener.moved(false);
      case "Page.frameStartedLoading":
      case "Page.frameStoppedLoading":
        if (payload.frameId === mainFrame.frameId) listener.loading(name === "Page.frameStartedLoading");
        return;
      case "Page.windowOpen":
        given += 1;
        return;
      case "Page.fileChooserOpened":
        return listener.asksForFile();
      case "Network.requestWillBeSent":
        startedRequests += 1;
        requestsChangedAt = performance.now();
        // A redirect asks without the form.
        if (payload.type === "Document") {
          if (payload.request.method === "POST") formAnswers.add(payload.loaderId);
          else formAnswers.delete(payload.loaderId);
        }
        if (payload.type !== "EventSource") pendingRequests.add(`${sessionId}:${payload.requestId}`);
        return;
      case "Network.loadingFailed":
        if (payload.type === "Document") lastFailure = payload.errorText;
        if (payload.blockedReason === "csp") listener.refusedPart();
        return endRequest(`${sessionId}:${payload.requestId}`);
      case "Network.loadingFinished":
        return endRequest(`${sessionId}:${payload.requestId}`);
      case "Target.detachedFromTarget":
        frameSessions.delete(payload.sessionId);
        for (const request of pendingRequests) if (request.startsWith(`${payload.sessionId}:`)) endRequest(request);
    }
  });
  function endRequest(request: string): void {
    if (pendingRequests.delete(request)) requestsChangedAt = performance.now();
  }
  function begin({ loaderId, url, urlFragment = "", unreachableUrl }: Protocol.Page.Frame): void {
    documentId = loaderId;
    arrivedAt = unreachableUrl ? undefined : url + urlFragment;
    nextDocument.resolve();
    listener.moved(true, unreachableUrl ? failureOf(lastFailure) : undefined);
  }
  web.onDownload(() => void (given += 1));
  const dialogs = followDialogs(web, listener);
  await web.prepareParts(async ({ kind, sessionId, devtools }) => {
    if (kind === "worker") return;
    if (kind === "frame") frameSessions.set(sessionId, devtools);
    // We only count them. A page that another one has opened answers when it starts.
    devtools.tell("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
    devtools.tell("Page.addScriptToEvaluateOnNewDocument", { source: WITHHELD, runImmediately: true });
  });

  /** A page that does not answer at all is ended. Its tab gets a new one when somebody needs it. */
  function recover(step: string): void {
    listener.unsure();
    dialogs.cancel();
    const answer = devtools.send("Runtime.evaluate", { expression: "0" });
    const attempt = within(answer, { step: "Guest.reconnect", ms: RECOVERY_LIMIT_MS }).then(
      () => console.warn(`[受管浏览器] ${step} 超时，网页仍有回应。`),
      (error: unknown) => {
        if (web.isClosed) return;
        console.warn("[受管浏览器] 网页不再回应，已结束页面:", error);
        web.close();
      },
    );
    recovery = attempt.finally(() => (recovery = undefined));
  }

  async function settled(step: string, signal: AbortSignal | undefined): Promise<void> {
    try {
      await within(dialogs.settled(), { step, ms: ANSWER_LIMIT_MS, signal });
    } catch (error) {
      if (!(error instanceof BrowserTimeoutError && dialogs.isAskedElsewhere)) throw error;
      await settled(step, signal);
    }
  }

  const commands = ({ signal, ms = COMMAND_LIMIT_MS, session = devtools }: CommandOptions = {}): PageCommands => ({
    async send(name, ...parameters) {
      await recovery;
      if (web.isClosed) throw new Error(PAGE_IS_CLOSED);
      const work = session.send(name, ...parameters);
      try {
        return await within(work, { step: name, ms, signal });
      } catch (error) {
        if (error instanceof OperationAbortedError) dialogs.cancel();
        if (!(error instanceof BrowserTimeoutError)) throw error;
        if (!dialogs.pending) {
          recover(name);
          throw error;
        }
        await settled(name, signal).catch((late: unknown) => {
          throw late instanceof BrowserTimeoutError ? new Error(waitsForPerson(dialogs.pending)) : late;
        });
        return within(work, { step: name, ms, signal });
      }
    },
  });

  async function answered(signal: AbortSignal, staysBefore = dialogs.stays): Promise<void> {
    try {
      await settled("answer", signal);
    } catch (error) {
      throw dialogs.pending?.type === "beforeunload" && !signal.aborted ? new StaysError(MAY_STAY) : error;
    }
    if (dialogs.stays > staysBefore) throw new StaysError(STAYS);
  }

  return {
    web,
    mainFrame,
    dialogs,
    requests: {
      get started() {
        return startedRequests;
      },
      get pending() {
        return pendingRequests.size;
      },
      get changedAt() {
        return requestsChangedAt;
      },
    },
    get given() {
      return given;
    },
    get arrivedAt() {
      return arrivedAt;
    },
    get isFormAnswer() {
      return formAnswers.has(documentId);
    },
    commands,
    frames: (signal, partMs) =>
      framesOf(web, frameSessions.values(), (session) => commands({ signal, session }), partMs),
    visit: (frame, signal) => visits.page(frame, commands({ signal, session: frame.devtools })),
    visitElement: (element, signal) => visits.element(element, commands({ signal, session: element.frame.devtools })),
    objectId: (element, signal) => visits.objectId(element, commands({ signal, session: element.frame.devtools })),
    recovered: async () => recovery,
    answers: () =>
      within(devtools.send("Runtime.evaluate", { expression: "0" }), { step: "answer", ms: ANSWERS_MS }).then(
        () => true,
        () => false,
      ),
    async history() {
      for (const begun = performance.now(); ; await pause(4)) {
        try {
          return await devtools.send("Page.getNavigationHistory");
        } catch (error) {
          // A page tells of its new document a moment before the browser has taken that over.
          if (web.isClosed || performance.now() - begun > HISTORY_LIMIT_MS) throw error;
        }
      }
    },
    answered,
    async load(address, signal) {
      dialogs.cancel();
      await recovery;
      nextDocument = Promise.withResolvers();
      const shown = devtools.send("Page.navigate", { url: address }).then(async ({ errorText, loaderId }) => {
        if (errorText && errorText !== "net::ERR_ABORTED") throw new Error(failureOf(errorText));
        if (loaderId && !errorText) await nextDocument.promise;
      });
      shown.catch(() => {}); // the page tells of it, too
      const ms = signal ? AGENT_LOAD_LIMIT_MS : PERSON_LOAD_LIMIT_MS;
      const isShown = () => Promise.race([shown.then(() => true), dialogs.heldUp().then(() => false)]);
      try {
        // An agent waits for the person, and people can do something else meanwhile.
        while (!(await within(isShown(), { step: "Page.navigate", ms, signal })) && signal) await answered(signal);
      } catch (error) {
        if (!(error instanceof BrowserTimeoutError)) throw error;
        if (dialogs.pending?.type === "login") return;
        // Until a site answers, the page before it does not either.
        devtools.tell("Page.stopLoading");
        throw new Error(failureOf("TIMED_OUT"), { cause: error });
      }
    },
  };
}
