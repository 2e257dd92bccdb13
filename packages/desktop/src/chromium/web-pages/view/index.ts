/*
 * Joins one page of the browser with the window that shows it. What the page does arrives through
 * one listener, which turns the words of its scripts, its crashes and its file choosers into news
 * for the window. What the window asks for arrives over a socket and leaves as DevTools input.
 * Both ways share the hands, which know when the person was last at work, and `tell`, which leads
 * to the window shown last. A second window may be shown while the first is still open, and takes
 * over from it.
 */
import type { ViewAction, ViewNews, ViewPointer } from "@riziro/shared/web-view";
import type { WebSocket } from "ws";
import type { WebPage } from "../../../runtime/web-pages";
import { answerFileChooser, type AskedFiles } from "../../file-chooser";
import type { BrowserClipboard } from "../clipboard";
import type { PageParts } from "../page-parts";
import type { PageSize } from "../page-size";
import type { createPageSound } from "../sound";
import { readChoice } from "./choices";
import { createDrag } from "./drag";
import { readNumber } from "./foreign-value";
import { createFramePlaces } from "./frame-places";
import { createHands } from "./hands";
import { commandEvent, keyEvent, pointerEvent, wheelEvent } from "./input";
import { answerWords, followPageWords, readPageWords, type PageWords } from "./page-words";
import { streamPictures } from "./pictures";
import { readMenu, readPointing } from "./pointing";

export interface PageViewPorts {
  parts: PageParts;
  size: PageSize;
  onEvent: WebPage["onEvent"];
  sessionOf: WebPage["sessionOf"];
  /** Missing where all browsers share the system's. */
  clipboard: BrowserClipboard | undefined;
  chooseFiles(asked: AskedFiles & { title: string }): Promise<string[]>;
  onTitled(): void;
  sound: Pick<ReturnType<typeof createPageSound>, "muted">;
}

/** So long after a click or a key, what a page does is done for the person. */
const personsWorkMs = 5_000;

/** The host's end of the line to a window that shows the page. */
export function createPageView({
  parts,
  size,
  onEvent,
  sessionOf,
  clipboard,
  chooseFiles,
  sound,
  onTitled,
}: PageViewPorts) {
  const { devtools } = size;
  const places = createFramePlaces();
  const drag = createDrag(devtools);
  // Does nothing while no window is there, so news of that time is dropped. It is looked up at
  // each call and must not be copied into a constant.
  let tell: (news: ViewNews) => void = () => {};
  const hands = createHands((isByAgent) => tell({ kind: "replaced", isByAgent }));
  let asking: PageWords | undefined;
  /** The page's own document, and whether the person is in it. */
  let document: PageWords | undefined;
  // Kept here because a document that comes later knows nothing of it, and is told when it says
  // "here".
  let isFocused = false;
  let isCrashed = false;

  // Used at 10,000, the page counts as the person's at 14,999 and no longer at 15,000.
  const isPersonsWork = () => performance.now() - hands.usedAt < personsWorkMs;

  function hear(words: PageWords): void {
    switch (words.kind) {
      case "titled":
        return onTitled();
      case "here":
        // A document that speaks proves that a crashed page lives again. The assignment inside the
        // news clears the flag and tells `false` in one go.
        document = words;
        if (isCrashed) tell({ kind: "crashed", isCrashed: (isCrashed = false) });
        return answerWords(words, sessionOf, "setFocused", isFocused);
      case "muted":
        // Two sessions may use the same context number, so the key names both, as in `A:3`.
        return sound.muted(`${words.sessionId}:${words.contextId}`, readNumber(words.said["count"]));
      case "pressed":
        return places.learn(words, size.pressed);
      case "passed":
        return tell({ kind: "passed" });
      case "pointing":
        return tell({ kind: "pointing", ...readPointing(words) });
      case "caret":
        // A caret that is not written into has no area: JSON.stringify leaves the undefined key
        // out.
        return tell({ kind: "caret", area: words.said["isWritten"] ? places.areaOf(words, size.zoom) : undefined });
      case "entered":
        return hands.enter();
      case "menu":
        return isPersonsWork() ? tell({ kind: "menu", menu: readMenu(words, places, size.zoom) }) : undefined;
      case "choice": {
        const choice = isPersonsWork() ? readChoice(words, places, size.zoom) : undefined;
        if (choice) tell({ kind: "choice", choice });
        // Set even when no choice was told, so a later "choose" goes to the frame that asked last.
        asking = words;
      }
    }
  }

  onEvent((event) => {
    const words = readPageWords(event, sessionOf);
    if (words) hear(words);
    drag.receive(event);
    // Only the main frame has no parent. A frame inside the page that navigates is no arrival.
    if (event.name === "Page.frameNavigated" && !event.payload.frame.parentId) hands.arrive();
    if (event.name === "Inspector.targetCrashed") tell({ kind: "crashed", isCrashed: (isCrashed = true) });
    // A chooser that opens without the person's recent work, or while the hands are writing,
    // brings up no dialog here.
    if (event.name === "Page.fileChooserOpened" && isPersonsWork() && !hands.isWriting) {
      answerFileChooser(event.payload, sessionOf(event.sessionId!), async (asked) => {
        const { entries, currentIndex } = await devtools.send("Page.getNavigationHistory");
        // `||` and not `??`, because about:blank can be parsed but has an empty host. A host keeps
        // its port, as in `localhost:8080`.
        const site = URL.parse(entries[currentIndex]?.url ?? "")?.host || "网页";
        return chooseFiles({ title: `选择要交给 ${site} 的文件`, ...asked });
      }).catch(() => {}); // the page is gone
    }
  });

  function point(action: ViewPointer): void {
    const event = pointerEvent(action, size.zoom);
    // The drag is asked first, and a movement that it takes is not sent as a mouse movement too. A
    // release goes to both, the drag before the mouse.
    if (action.event === "moved" && drag.move(event)) return;
    if (action.event === "released") drag.drop(event);
    devtools.tell("Input.dispatchMouseEvent", event);
  }

  function take(action: ViewAction): void {
    // An action that the hands refuse ends here, before it changes even the focus.
    if (!hands.take(action)) return;
    switch (action.kind) {
      case "pointer":
        if (action.event === "pressed") clipboard?.open();
        return point(action);
      case "wheel":
        return devtools.tell("Input.dispatchMouseEvent", wheelEvent(action, size.zoom));
      case "key":
        return devtools.tell("Input.dispatchKeyEvent", keyEvent(action));
      case "write":
        return devtools.tell("Input.insertText", { text: action.text });
      case "compose":
        return devtools.tell("Input.imeSetComposition", {
          text: action.text,
          selectionStart: action.start,
          selectionEnd: action.end,
        });
      case "focus":
        isFocused = action.isFocused;
        // Without a document the focus is only remembered; the next "here" delivers it.
        return document && answerWords(document, sessionOf, "setFocused", isFocused);
      case "reload":
        return devtools.tell("Page.reload");
      case "command":
        return devtools.tell("Input.dispatchKeyEvent", commandEvent(action.name));
      case "choose":
        // `asking` stays set after the answer, because answers that are not final can be followed
        // by others.
        return asking && answerWords(asking, sessionOf, "choose", { value: action.value, isFinal: action.isFinal });
      case "drag": {
        const type = dragTypes[action.event];
        // The window counts in zoomed points: x 300 at a zoom of 1.5 is 200 in the page.
        const point = { x: action.x / size.zoom, y: action.y / size.zoom, modifiers: action.modifiers };
        return drag.bring(type, action.files, point);
      }
    }
  }

  function show(socket: WebSocket): void {
    const pictures = streamPictures({ size, onEvent, send: (picture) => socket.send(picture) });
    const tellWindow = (news: ViewNews) => socket.send(JSON.stringify(news));
    tell = tellWindow;
    hands.change();
    // The crash may have happened while no window was there to hear of it.
    if (isCrashed) tell({ kind: "crashed", isCrashed });
    // Uses this window's own function and not `tell`, so the listener belongs to one socket and
    // ends with it.
    const endCopies = clipboard?.onCopied((content) => isPersonsWork() && tellWindow({ kind: "copied", content }));
    /** What is pasted has to be there before the key that pastes it. */
    let ready: Promise<unknown> | undefined;

    // Places and drawn pictures concern only the stream, so they neither wait for a paste nor pass
    // the hands. A turn of the wheel goes both to the stream and to the page.
    function receive(action: ViewAction): void {
      if (action.kind === "place") return pictures.place(action);
      if (action.kind === "drawn") return pictures.drawn();
      if (action.kind === "wheel") pictures.turned();
      if (action.kind === "clipboard") {
        // A write that fails still resolves, or the actions behind it would wait for ever. Without
        // a clipboard `ready` is undefined and nothing waits.
        const filled = (ready = clipboard?.write(action.content).catch(() => {}));
        // Only the latest write may clear `ready`. If a second one began meanwhile, the actions
        // after it still have to wait for that one.
        void filled?.then(() => ready === filled && (ready = undefined));
      } else if (ready) void ready.then(() => take(action));
      else take(action);
    }

    socket.on("message", (text: Buffer) => receive(JSON.parse(text.toString()) as ViewAction));
    // Terminating leads to "close", where everything is cleaned up.
    socket.on("error", () => socket.terminate());
    socket.on("close", () => {
      pictures.end();
      endCopies?.();
      // When another window has taken over, `tell` is already its own, and the end of this one
      // must not silence it.
      if (tell !== tellWindow) return;
      tell = () => {};
      hands.change();
    });
  }

  return {
    show,
    hands,
    begin: () =>
      Promise.all([
        parts.prepare(followPageWords),
        parts.prepare(async ({ kind, devtools }) => {
          // A worker has no document that could open a chooser, so it is not asked.
          if (kind !== "worker") await devtools.send("Page.setInterceptFileChooserDialog", { enabled: true });
        }),
        devtools.send("Inspector.enable"), // tells of a crash
        devtools.send("Input.setInterceptDrags", { enabled: true }),
        size.setZoom(1),
      ]),
  };
}

/**
 * A drag that leaves the window is cancelled in the page.
 */
const dragTypes = { entered: "dragEnter", moved: "dragOver", left: "dragCancel", dropped: "drop" } as const;
