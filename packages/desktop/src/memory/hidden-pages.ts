/*
 * Keeps pages without a window in a set and lets tests play both their content and their messages.
 * `open` builds a page whose messages go to the registry's `dispatch` with the page itself as the
 * sender, puts it into the set and then tells the `onOpened` listeners. Membership in the set is
 * the whole open state: closing removes the page, and `isClosed` merely looks there.
 */
import { createListeners } from "../listeners";
import type { MessageRegistry } from "../messages";
import {
  WindowClosedError,
  type HiddenPage,
  type HiddenPageOptions,
  type HiddenPages,
  type PageView,
} from "../runtime";
import { createMemoryPage, type MemoryPage } from "./page";

export interface MemoryHiddenPage extends HiddenPage {
  readonly content: HiddenPageOptions["content"];
  readonly view: PageView;
  /** What this page does and what reached it. */
  readonly page: MemoryPage;
}

export interface MemoryHiddenPages extends HiddenPages {
  open(options: HiddenPageOptions): Promise<MemoryHiddenPage>;
  all(): readonly MemoryHiddenPage[];
  /** Plays the script of every page that opens from now on. */
  onOpened(listener: (page: MemoryHiddenPage) => void): void;
  /** Draws what `capture` answers, for there is nothing to see here. */
  draw(picture: (...asked: Parameters<HiddenPage["capture"]>) => Uint8Array): void;
}

export function createMemoryHiddenPages(registry: Pick<MessageRegistry, "dispatch">): MemoryHiddenPages {
  const pages = new Set<MemoryHiddenPage>();
  const opened = createListeners<[MemoryHiddenPage]>();
  // One picture function for all pages. `capture` looks it up at each call, so `draw` also changes
  // what pages that are already open answer.
  let drawn: (...asked: Parameters<HiddenPage["capture"]>) => Uint8Array = () => new Uint8Array([0]);
  let lastNumber = 0;

  return {
    all: () => [...pages],
    onOpened: (listener) => void opened.add(listener),
    draw: (picture) => (drawn = picture),
    async open({ content, view: firstView, signal }) {
      const closed = createListeners<[]>();
      let view = firstView;
      // Names `hidden` before its declaration, which works because nothing calls this until the
      // object exists.
      const isClosed = () => !pages.has(hidden);
      const present = () => {
        if (isClosed()) throw new WindowClosedError();
      };
      const page = createMemoryPage(isClosed, (kind, name, args) =>
        registry.dispatch(kind, { page: hidden }, name, args),
      );
      const hidden: MemoryHiddenPage = {
        id: `hidden-${++lastNumber}`,
        content,
        page,
        get view() {
          return view;
        },
        get isClosed() {
          return isClosed();
        },
        onClosed: closed.add,
        // A push to a closed page is dropped silently, whereas `setView`, `contentHeight` and
        // `capture` reject with `WindowClosedError`.
        send: (name, ...payload) => void (isClosed() || page.deliver(name, payload)),
        async setView(next) {
          present();
          view = next;
        },
        async contentHeight() {
          present();
          return view.height;
        },
        async capture(picture) {
          present();
          return drawn(picture);
        },
        // `delete` answers true only the first time, so the closed listeners run once however
        // often this is called.
        close: () => void (pages.delete(hidden) && closed.call()),
      };
      // Must come before the listeners run: a page outside the set counts as closed, and a script
      // that sends a message from `onOpened` would be refused.
      pages.add(hidden);
      signal?.addEventListener("abort", hidden.close, { once: true });
      opened.call(hidden);
      return hidden;
    },
  };
}
