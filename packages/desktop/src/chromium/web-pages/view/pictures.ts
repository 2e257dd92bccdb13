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

/** Sends pictures of the page as fast as the window draws them, and none while it is hidden. */
export function streamPictures({ size, onEvent, send }: PicturePorts) {
  const { devtools } = size;
  let undrawn: number[] = [];
  let wanted: ShownPlace | undefined;
  let isPlacing = false;

  const endEvents = onEvent(({ name, payload }) => {
    if (name !== "Page.screencastFrame") return;
    undrawn.push(payload.sessionId);
    send(Buffer.from(payload.data, "base64"));
  });

  /** While a person drags the edge of the window, only the last size counts. */
  async function followPlace(): Promise<void> {
    isPlacing = true;
    for (let place = wanted; place; place = wanted) {
      wanted = undefined;
      if (place.isShown) {
        await size.place(place);
        await devtools.send("Page.startScreencast", { format: "jpeg", quality: 85 });
      } else {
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
      endEvents();
      devtools.tell("Page.stopScreencast");
    },
  };
}
