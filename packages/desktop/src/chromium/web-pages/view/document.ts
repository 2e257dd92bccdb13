/**
 * Tells what becomes of a document: its title, whether the Tab key has left it, and how many of its players play
 * without being heard.
 */
export const documentScript = `
  // Each blink of a caret costs a picture. So it rests some time after the last key, as on other desktops. For a browser out
  // of sight every page has the focus all the time; the page hears from here when the person turns to something else, and
  // then there is no caret either.
  if (window === top) {
    const style = new CSSStyleSheet();
    let isFocused = true;
    let isKnown = false;
    let rest = 0;
    const showCaret = (rule) => {
      const others = document.adoptedStyleSheets.filter((sheet) => sheet !== style);
      style.replaceSync(rule);
      document.adoptedStyleSheets = rule ? [...others, style] : others;
    };
    globalThis.setFocused = (now) => {
      isKnown = true;
      if (now === isFocused) return;
      isFocused = now;
      showCaret(now ? "" : "html { caret-color: transparent !important; caret-animation: manual }");
      dispatchEvent(new FocusEvent(now ? "focus" : "blur"));
    };
    const blink = () => {
      if (!rest) showCaret("");
      clearTimeout(rest);
      rest = setTimeout(() => {
        rest = 0;
        if (isFocused) showCaret("html { caret-animation: manual }");
      }, 10_000);
    };
    for (const name of ["keydown", "mousedown", "input"]) addEventListener(name, blink, { capture: true, passive: true });
    // Keys that were sent before the host has heard of this document were meant for the last one.
    const stop = (event) => {
      if (isKnown || !event.isTrusted) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    for (const name of ["keydown", "keypress", "keyup", "beforeinput"]) addEventListener(name, stop, true);
    setTimeout(() => (isKnown = true), 500);
    tell("here", {});

    addEventListener("keydown", (event) => {
      if (event.key !== "Tab") return;
      setTimeout(() => event.defaultPrevented || document.activeElement !== document.body || tell("passed", {}));
    }, true);

    addEventListener("DOMContentLoaded", () => {
      let title = document.title;
      const look = () => {
        if (document.title !== title) tell("titled", {});
        title = document.title;
      };
      if (document.head) new MutationObserver(look).observe(document.head, { subtree: true, childList: true, characterData: true });
    });
  }

  // The browser itself counts all that play.
  let told = 0;
  const count = () => {
    const isSilent = (player) => !player.paused && (player.muted || player.volume === 0) && player.webkitAudioDecodedByteCount !== 0;
    const count = [...document.querySelectorAll("audio, video")].filter(isSilent).length;
    if (count !== told) tell("muted", { count: (told = count) });
  };
  for (const name of ["playing", "pause", "ended", "volumechange", "emptied"]) {
    addEventListener(name, () => setTimeout(count, 100), { capture: true, passive: true });
  }
`;
