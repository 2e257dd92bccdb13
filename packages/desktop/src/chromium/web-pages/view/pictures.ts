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

const restMs = 150;
/** A page that takes no size for so long stands still. */
const standstillMs = 500;

/** Sends pictures of the page as fast as the window draws them, and none while it is hidden. */
export function streamPictures({ size, onEvent, send }: PicturePorts) {
  const { devtools } = size;
  let undrawn: number[] = [];
  let wanted: ShownPlace | undefined;
  let isPlacing = false;
  let rest: NodeJS.Timeout | undefined;
  let isLast = false;

  const start = () => devtools.send("Page.startScreencast", { format: "jpeg", quality: 90 });

  /** While two pictures are on their way the browser leaves out the next, which may show the last change. */
  function showLast(): void {
    isLast = true;
    start().catch(() => {}); // the page is gone
  }

  const endEvents = onEvent(({ name, payload }) => {
    if (name !== "Page.screencastFrame") return;
    undrawn.push(payload.sessionId);
    clearTimeout(rest);
    if (!isLast) rest = setTimeout(showLast, restMs);
    isLast = false;
    send(Buffer.from(payload.data, "base64"));
  });

  /** Pictures keep the size that the page had when they began. */
  async function show(place: PagePlace): Promise<void> {
    const stop = () => {
      clearTimeout(rest);
      devtools.tell("Page.stopScreencast");
    };
    stop();
    const placed = size.place(place);
    if (await Promise.race([placed.then(() => false), wait(standstillMs, true)])) {
      // It waits for an answer, and whoever gives that wants to see what it is about.
      start().catch(() => {});
      await placed;
      stop();
    }
    await start();
  }

  /** While a person drags the edge of the window, only the last size counts. */
  async function followPlace(): Promise<void> {
    isPlacing = true;
    for (let place = wanted; place; place = wanted) {
      wanted = undefined;
      if (place.isShown) {
        await show(place);
      } else {
        clearTimeout(rest);
        await devtools.send("Page.stopScreencast");
      }
    }
    isPlacing = false;
  }

  return {
    place(place: ShownPlace): void {
      wanted = place;
      if (!isPlacing) followPlace().catch(() => {}); // the page is gone
    },
    /** The browser makes no further picture before that. */
    drawn(): void {
      for (const sessionId of undrawn) devtools.tell("Page.screencastFrameAck", { sessionId });
      undrawn = [];
    },
    end(): void {
      wanted = undefined;
      clearTimeout(rest);
      endEvents();
      devtools.tell("Page.stopScreencast");
    },
  };
}
