import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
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
  let shown: PagePlace | undefined;
  let rest: NodeJS.Timeout | undefined;
  /** The pictures that come are still those from before the last start, which had this number. */
  let isStarting = false;
  let startNumber = -1;
  /** The next picture shows the page at rest. */
  let isLast = false;
  /** Nobody sees how sharp a text is that moves, but everybody sees that a large picture comes late. */
  let isMoving = false;
  let movedAt = -Infinity;
  let scrolled = 0;

  function start(): void {
    isStarting = true;
    const size = isMoving && { maxWidth: shown!.width, maxHeight: shown!.height };
    devtools.tell("Page.startScreencast", { format: "jpeg", quality: 90, ...size });
  }
  function stop(): void {
    clearTimeout(rest);
    devtools.tell("Page.stopScreencast");
  }

  /** Pictures keep the size, and the process, that the page had when they began. */
  function restart(): void {
    stop();
    start();
  }

  function waitForRest(): void {
    clearTimeout(rest);
    rest = setTimeout(() => (isTurning() ? waitForRest() : showLast()), restMs);
  }

  /** While two pictures are on their way the browser leaves out the next, which may show the last change. */
  function showLast(): void {
    isLast = true;
    isMoving = false;
    restart();
  }

  const isTurning = () => performance.now() - movedAt < restMs;

  function followMovement({ scrollOffsetY }: Protocol.Page.ScreencastFrameMetadata): void {
    if (scrollOffsetY !== scrolled) movedAt = performance.now();
    scrolled = scrollOffsetY;
    const moves = isTurning() && shown!.density > 1;
    if (moves === isMoving) return;
    isMoving = moves;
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
      waitForRest();
    }
    if (name !== "Page.screencastFrame") return;
    undrawn += 1;
    unanswered.push(payload.sessionId);
    askForMore();
    if (!isStarting || payload.sessionId !== startNumber) {
      isStarting = false;
      startNumber = payload.sessionId;
      clearTimeout(rest);
      if (!isLast) {
        waitForRest();
        followMovement(payload.metadata);
      }
      isLast = false;
    }
    send(Buffer.from(payload.data, "base64"));
  });

  async function show(place: PagePlace): Promise<void> {
    stop();
    shown = place;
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
    /** What the wheel moves may be a part of the page. */
    turned: () => void (movedAt = performance.now()),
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
