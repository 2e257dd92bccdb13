/*
 * Streams a page to a window over a socket and plays the window's input back into the page. Frames
 * go out as JPEG bytes, actions come in as JSON. The browser hears that a frame has arrived only
 * once the window reports it drawn, so a slow window is not flooded.
 */
import type { ViewAction, ViewKey, ViewPointer } from "@riziro/shared/web-view";
import type { WebSocket } from "ws";
import type { DevToolsSession } from "../../devtools";
import type { WebPage } from "../../web-pages";

/** The host's end of the line to a window that shows the page. */
export function showPage(page: DevToolsSession, onEvent: WebPage["onEvent"], socket: WebSocket): void {
  let undrawn: number[] = [];
  let shown = "";

  const endEvents = onEvent(({ name, payload }) => {
    if (name !== "Page.screencastFrame") return;
    // This sessionId is the number of the frame, which the acknowledgement must repeat, not a
    // DevTools session.
    undrawn.push(payload.sessionId);
    socket.send(Buffer.from(payload.data, "base64"));
  });

  async function place(width: number, height: number, isShown: boolean): Promise<void> {
    const asked = isShown ? `${width}×${height}` : "";
    if (asked === shown) return;
    // Noted before the commands are sent, so that the same size asked for again meanwhile, say
    // "800×600" twice, does not start the screencast twice. Hidden counts as an empty string.
    shown = asked;
    if (!isShown) return page.tell("Page.stopScreencast");
    await page.send("Emulation.setDeviceMetricsOverride", { width, height, deviceScaleFactor: 1, mobile: false });
    await page.send("Page.startScreencast", { format: "jpeg", quality: 85 });
  }

  function take(action: ViewAction): void {
    switch (action.kind) {
      case "place":
        return void place(action.width, action.height, action.isShown).catch(() => {});
      case "pointer":
        return page.tell("Input.dispatchMouseEvent", mouseEvent(action));
      case "wheel": {
        const { kind: _, ...wheel } = action;
        return page.tell("Input.dispatchMouseEvent", { type: "mouseWheel", ...wheel });
      }
      case "key":
        return page.tell("Input.dispatchKeyEvent", keyEvent(action));
      case "write":
        return page.tell("Input.insertText", { text: action.text });
      case "compose":
        return page.tell("Input.imeSetComposition", {
          ...{ text: action.text, selectionStart: action.start, selectionEnd: action.end },
        });
      case "drawn":
        // One report answers for all frames sent since the last one.
        for (const sessionId of undrawn) page.tell("Page.screencastFrameAck", { sessionId });
        undrawn = [];
    }
  }

  socket.on("message", (text: Buffer) => take(JSON.parse(text.toString()) as ViewAction));
  // Node throws an error event that nobody listens to. Terminating leads to the close handler,
  // which cleans up.
  socket.on("error", () => socket.terminate());
  socket.on("close", () => {
    endEvents();
    page.tell("Page.stopScreencast");
  });
}

const buttonNames = ["left", "middle", "right", "back", "forward"] as const;
const pointerTypes = { moved: "mouseMoved", pressed: "mousePressed", released: "mouseReleased" } as const;

/**
 * Buttons are numbered as in DOM events: 2 gives "right", and -1, for a move without a button,
 * gives "none".
 */
const mouseEvent = ({ event, x, y, button, buttons, clicks, modifiers }: ViewPointer) => ({
  ...{ type: pointerTypes[event], x, y, buttons, modifiers, clickCount: clicks },
  button: buttonNames[button] ?? ("none" as const),
});

function keyEvent({ event, key, code, keyCode, location, isRepeat, modifiers }: ViewKey) {
  // Bits 2 and 4 of the modifiers are Ctrl and Meta. Ctrl+C (2 & 6 = 2) therefore has no text and
  // goes as rawKeyDown, while Shift+A (8 & 6 = 0) types "A". Names such as "ArrowLeft" are longer
  // than one character and type nothing.
  const text = key === "Enter" ? "\r" : key.length === 1 && !(modifiers & 6) ? key : undefined;
  return {
    type: event === "released" ? ("keyUp" as const) : text ? ("keyDown" as const) : ("rawKeyDown" as const),
    ...{ key, code, location, modifiers, windowsVirtualKeyCode: keyCode, autoRepeat: isRepeat },
    ...(text && event === "pressed" && { text, unmodifiedText: text }),
  };
}
