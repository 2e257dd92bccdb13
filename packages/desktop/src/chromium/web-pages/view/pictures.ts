import { setTimeout as wait } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { WebPage } from "../../../runtime/web-pages";
import type { PagePlace, PageSize } from "../page-size";
import { followPageMovement, picturesIn, restMs, type PictureManner } from "./picture-manner";

interface PicturePorts {
  size: PageSize;
  onEvent: WebPage["onEvent"];
  send(picture: Buffer): void;
}

interface ShownPlace extends PagePlace {
  isShown: boolean;
}

/** One picture is drawn while the next arrives; a slow window gets no more than it can draw. */
const mostUndrawn = 3;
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
  const movement = followPageMovement();
  let manner: PictureManner = "exact";
  /** Pictures that still come from before the last start have this number. */
  let formerNumber: number | undefined;
  let number = -1;
  /** Pictures since the page rested. */
  let changes = 0;
  /** The next picture shows the page at rest. */
  let isLast = false;

  function start(): void {
    formerNumber = number;
    // The first picture may still show the page as it was before.
    if (!isLast) changes = 2;
    devtools.tell("Page.startScreencast", picturesIn(manner, shown!));
  }
  function stop(): void {
    clearTimeout(rest);
    devtools.tell("Page.stopScreencast");
  }

  /** Pictures keep the size, and the process, that the page had when they began. */
  function restart(next = manner): void {
    manner = next;
    stop();
    start();
  }

  function waitForRest(): void {
    clearTimeout(rest);
    rest = setTimeout(() => (movement.isMoving() ? waitForRest() : showLast()), restMs);
  }

  /** While two pictures are on their way the browser leaves out the next, which may show the last change. */
  function showLast(): void {
    isLast = changes > 1 || manner !== "exact";
    changes = 0;
    movement.rested();
    if (isLast) restart("exact");
  }

  function follow(picture: Protocol.Page.ScreencastFrameEvent): void {
    if (picture.sessionId === formerNumber) return;
    formerNumber = undefined;
    number = picture.sessionId;
    clearTimeout(rest);
    const next = movement.mannerAfter(picture, manner, shown!);
    if (isLast) return void (isLast = false);
    changes += 1;
    waitForRest();
    if (next !== manner) restart(next);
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
    follow(payload);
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
    // A page that stands still has asked something. It is shown before it takes its size, for whoever has to answer.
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
    turned: movement.turned,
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
