/** What a window tells of itself, because the browser does not announce it. */
export type WatchMessage =
  | { kind: "title"; title: string }
  | { kind: "focus"; isFocused: boolean }
  /** Somebody has used keys or pointer there. */
  | { kind: "input" }
  /** What the system prefers. */
  | { kind: "dark"; isDark: boolean }
  /** What the page shows. */
  | { kind: "tone"; isDark: boolean }
  /** The window may have another place, size or state. */
  | { kind: "place" }
  /**
   * The key that ends a program on macOS. The browser would close one window after the other, and stop at the first
   * that asks.
   */
  | { kind: "quit" }
  /** The page cannot show what it is there for, and may be unable to tell us otherwise. */
  | { kind: "broken" }
  /** Larger, smaller, or back to the normal size. */
  | { kind: "zoom"; step: 1 | -1 | 0 };

/** The script lives in a world of its own, out of the page's sight. */
export const watchWorld = "riziro-window";
export const watchBinding = "tellDesktop";

/**
 * Runs in every document. No event tells of a window that is moved by its frame. So its place is looked at whenever
 * somebody works in the page, and for a while after the pointer has gone to the frame; never while nobody is there.
 */
export const watchScript = `
if (window === top) {
  const tell = (message) => ${watchBinding}(JSON.stringify(message));

  // Without an objection the browser closes the window at once; with it the host is asked first.
  addEventListener("beforeunload", (event) => event.preventDefault());

  let place = "";
  const lookAtPlace = () => {
    const now = [screenX, screenY, outerWidth, outerHeight, document.visibilityState].join();
    if (now === place) return;
    place = now;
    tell({ kind: "place" });
  };
  const tellFocus = () => {
    lookAtPlace();
    tell({ kind: "focus", isFocused: document.hasFocus() });
  };
  addEventListener("resize", lookAtPlace);
  addEventListener("keydown", lookAtPlace, { capture: true, passive: true });
  addEventListener("pointerover", (event) => event.relatedTarget === null && lookAtPlace(), { passive: true });

  let looksLeft = 0;
  let nextLook;
  const lookOn = () => {
    lookAtPlace();
    looksLeft -= 1;
    nextLook = looksLeft > 0 && document.hasFocus() ? setTimeout(lookOn, 1000) : undefined;
  };
  addEventListener("pointerout", (event) => {
    if (event.relatedTarget !== null) return;
    looksLeft = 20;
    nextLook ??= setTimeout(lookOn, 1000);
  }, { passive: true });

  let toldInputAt = -Infinity;
  const tellInput = (event) => {
    if (!event.isTrusted || event.timeStamp - toldInputAt < 5000) return;
    toldInputAt = event.timeStamp;
    tell({ kind: "input" });
  };
  for (const name of ["keydown", "pointerdown", "pointermove", "wheel"])
    addEventListener(name, tellInput, { capture: true, passive: true });

  addEventListener("riziro:page-broken", () => tell({ kind: "broken" }));
  addEventListener("focus", tellFocus);
  addEventListener("blur", tellFocus);
  document.addEventListener("visibilitychange", lookAtPlace);
  tellFocus();

  addEventListener("DOMContentLoaded", () => {
    const tellTitle = () => tell({ kind: "title", title: document.title });
    new MutationObserver(tellTitle).observe(document.head, { childList: true, characterData: true, subtree: true });
    tellTitle();
  });

  addEventListener("load", () => {
    const root = document.documentElement;
    let tone;
    const tellTone = () => {
      const isDark = getComputedStyle(root).colorScheme.startsWith("dark");
      if (isDark !== tone) tell({ kind: "tone", isDark: (tone = isDark) });
    };
    new MutationObserver(tellTone).observe(root, { attributes: true });
    tellTone();
  });

  if (/mac/i.test(navigator.userAgent)) {
    addEventListener("keydown", (event) => {
      const { key, metaKey, ctrlKey, altKey, shiftKey, isTrusted } = event;
      if (!isTrusted || key.toLowerCase() !== "q" || !metaKey || ctrlKey || altKey || shiftKey) return;
      event.preventDefault();
      tell({ kind: "quit" });
    });
  }

  const dark = matchMedia("(prefers-color-scheme: dark)");
  const tellDark = () => tell({ kind: "dark", isDark: dark.matches });
  dark.addEventListener("change", tellDark);
  tellDark();
}`;
