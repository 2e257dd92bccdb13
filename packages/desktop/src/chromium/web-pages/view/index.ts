import type { ViewAction, ViewNews } from "@riziro/shared/web-view";
import type { WebSocket } from "ws";
import type { WebPage } from "../../../web-pages";
import type { PageParts } from "../page-parts";
import type { PageSize } from "../page-size";
import { keyEvent, pointerEvent, wheelEvent } from "./input";
import { followPageWords, readPointing } from "./page-words";
import { streamPictures } from "./pictures";

export interface PageViewPorts {
  parts: PageParts;
  size: PageSize;
  onEvent: WebPage["onEvent"];
}

/** The host's end of the line to a window that shows the page. */
export function createPageView({ parts, size, onEvent }: PageViewPorts) {
  const { devtools } = size;
  let tell: (news: ViewNews) => void = () => {};

  onEvent((event) => {
    if (event.name !== "Runtime.bindingCalled") return;
    const pointing = readPointing(event.payload);
    if (pointing) tell({ kind: "pointing", ...pointing });
  });

  function show(socket: WebSocket): void {
    const pictures = streamPictures({ size, onEvent, send: (picture) => socket.send(picture) });
    tell = (news) => socket.send(JSON.stringify(news));

    function take(action: ViewAction): void {
      switch (action.kind) {
        case "place":
          return pictures.place(action);
        case "drawn":
          return pictures.drawn();
        case "pointer":
          return devtools.tell("Input.dispatchMouseEvent", pointerEvent(action, size.zoom));
        case "wheel":
          return devtools.tell("Input.dispatchMouseEvent", wheelEvent(action, size.zoom));
        case "key":
          return devtools.tell("Input.dispatchKeyEvent", keyEvent(action));
        case "write":
          return devtools.tell("Input.insertText", { text: action.text });
        case "compose":
          return devtools.tell("Input.imeSetComposition", {
            ...{ text: action.text, selectionStart: action.start, selectionEnd: action.end },
          });
      }
    }

    socket.on("message", (text: Buffer) => take(JSON.parse(text.toString()) as ViewAction));
    socket.on("error", () => socket.terminate());
    socket.on("close", pictures.end);
  }

  return {
    show,
    begin: () => Promise.all([parts.prepare(followPageWords), size.setZoom(1)]),
  };
}
