import { createListeners } from "../../listeners";
import { WindowClosedError } from "../../runtime";
import type { WebPage } from "../../web-pages";
import type { PageTarget } from "../page-arrivals";
import type { PageServer } from "../page-server";
import { showPage } from "./page-view";

export interface OpenWebPage extends WebPage {
  /** Prepares the page for its first document. */
  begin(): Promise<void>;
}

export function createWebPage(id: string, target: PageTarget, admitView: PageServer["admitView"]): OpenWebPage {
  const { pipe, ended } = target.browser;
  const devtools = pipe.session(target.sessionId);
  const closed = createListeners<[]>();
  const events = createListeners<[Parameters<Parameters<WebPage["onEvent"]>[0]>[0]]>();
  /** Frames and workers of the page that have a session of their own. */
  const inner = new Set<string>();
  let isClosed = false;
  let endView = () => {};

  const endEvents = pipe.onEvent((event) => {
    const { name, payload, sessionId } = event;
    if (name === "Target.detachedFromTarget" && payload.sessionId === target.sessionId) return close();
    if (sessionId !== target.sessionId && !inner.has(sessionId ?? "")) return;
    if (name === "Target.attachedToTarget") inner.add(payload.sessionId);
    if (name === "Target.detachedFromTarget") inner.delete(payload.sessionId);
    events.call(event);
  });
  void ended.then(close);

  function close(): void {
    if (isClosed) return;
    isClosed = true;
    endEvents();
    endView();
    pipe.tell("Target.closeTarget", { targetId: target.targetId });
    closed.call();
  }

  return {
    id,
    get isClosed() {
      return isClosed;
    },
    onClosed: closed.add,
    devtools,
    onEvent: events.add,
    sessionOf: pipe.session,
    onOpened: () => () => {},
    async begin() {
      await devtools.send("Page.enable");
      if (isClosed) throw new WindowClosedError();
    },
    createViewTicket() {
      endView();
      const view = admitView((socket) => showPage(devtools, events.add, socket));
      endView = view.end;
      return view.ticket;
    },
    close,
  };
}
