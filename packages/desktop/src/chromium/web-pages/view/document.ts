/** Tells what becomes of a document: its title, whether the Tab key has left it, and how many of its players play without being heard. */
export const documentScript = `
  // For a browser out of sight every page has the focus all the time. So the page hears from here when the person turns to
  // something else; then no caret blinks in it either, which would cost a picture each time.
  if (window === top) {
    const style = new CSSStyleSheet();
    style.replaceSync("html { caret-color: transparent !important }");
    let isFocused = true;
    globalThis.setFocused = (now) => {
      if (now === isFocused) return;
      isFocused = now;
      const others = document.adoptedStyleSheets.filter((sheet) => sheet !== style);
      document.adoptedStyleSheets = now ? others : [...others, style];
      dispatchEvent(new FocusEvent(now ? "focus" : "blur"));
    };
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
