/**
 * For a browser out of sight every page has the focus all the time. So the page hears from here when the person turns to
 * something else; then no caret blinks in it either, which would cost a picture each time.
 */
export const focusScript = `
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
  }
`;
