import { setTimeout as wait } from "node:timers/promises";
import type { WebPage } from "../../../web-pages";
import type { PagePlace, PageSize } from "../page-size";

interface PicturePorts {
  size: PageSize;
  onEvent: WebPage["onEvent"];
  send(picture: Buffer): void;
}

interface ShownPlace extends PagePlace {
  isShown: boolean;
}

/** One is drawn while the next arrives; a slow window gets no more than it can draw. */
const mostUndrawn = 3;
const restMs = 150;
/** A page that takes no size for so long stands still. */
const standstillMs = 500;

/** Sends pictures of the page as fast as the window draws them, and none while it is hidden. */
export function streamPictures({ size, onEvent, send }: PicturePorts) {
  const { devtools } = size;
  /** Pictures that the window has not drawn yet. */
  let undrawn = 0;
  let unanswered: number[] = [];
  let wanted: ShownPlace | undefined;
  let isPlacing = false;
  let isShown = false;
  let rest: NodeJS.Timeout | undefined;
  let isLast = false;

  const start = () => devtools.tell("Page.startScreencast", { format: "jpeg", quality: 90 });
  function stop(): void {
    clearTimeout(rest);
    devtools.tell("Page.stopScreencast");
  }

  /** Pictures keep the size, and the process, that the page had when they began. */
  function restart(): void {
    stop();
    start();
  }

  /** While two pictures are on their way the browser leaves out the next, which may show the last change. */
  function showLast(): void {
    isLast = true;
    restart();
  }

  /** The browser keeps two pictures on their way, and makes the next one when one of them is answered. */
  function askForMore(): void {
    if (undrawn >= mostUndrawn) return;
    for (const sessionId of unanswered) devtools.tell("Page.screencastFrameAck", { sessionId });
    unanswered = [];
  }

  const endEvents = onEvent(({ name, payload }) => {
    if ((name === "Page.frameNavigated" && !payload.frame.parentId) || name === "Page.loadEventFired") {
      // Another process may draw the page from now on.
      if (!isShown) return;
      restart();
      rest = setTimeout(showLast, restMs);
    }
    if (name !== "Page.screencastFrame") return;
    undrawn += 1;
    unanswered.push(payload.sessionId);
    askForMore();
    clearTimeout(rest);
    if (!isLast) rest = setTimeout(showLast, restMs);
    isLast = false;
    send(Buffer.from(payload.data, "base64"));
  });

  async function show(place: PagePlace): Promise<void> {
    stop();
    // The first try fails when the document is just being replaced, the second one when the page is gone.
    const placed = size.place(place).catch(() => size.place(place).catch(() => {}));
    const isStandingStill = await Promise.race([placed.then(() => false), wait(standstillMs, true)]);
    if (!isShown) return; // The window has gone meanwhile.
    start();
    // It waits for an answer, and whoever gives that wants to see what it is about.
    if (isStandingStill) void placed.then(() => !wanted && isShown && restart());
  }

  /** While a person drags the edge of the window, only the last size counts. */
  async function followPlace(): Promise<void> {
    isPlacing = true;
    for (let place = wanted; place; place = wanted) {
      wanted = undefined;
      isShown = place.isShown;
      if (isShown) await show(place);
      else stop();
    }
    isPlacing = false;
  }

  return {
    place(place: ShownPlace): void {
      wanted = place;
      if (!isPlacing) void followPlace();
    },
    drawn(): void {
      undrawn -= 1;
      askForMore();
    },
    end(): void {
      wanted = undefined;
      isShown = false;
      endEvents();
      stop();
    },
  };
}
