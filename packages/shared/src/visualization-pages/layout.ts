/** What every visualization stands on. `:where` gives way to all that the page says itself. */
export const LAYOUT_RULES = [
  ":where(*),:where(*)::before,:where(*)::after{box-sizing:border-box}",
  ":where(html){color:var(--foreground);font-family:var(--riziro-font,system-ui,sans-serif);font-size:14px;line-height:1.6}",
  // Inside of the frame, so that it does not cut off what marks the focus.
  ":where(body){display:flow-root;margin:0;padding:12px 14px;overflow-wrap:anywhere}",
  ":where(img,svg,canvas){max-width:100%}",
].join("");

/** The frame is as high as its page, and what is too wide scrolls in it. */
export const FRAME_RULES = [
  "html,body{height:auto!important;min-height:0!important;margin-block:0!important}",
  "html{overflow:hidden!important}",
  ":where(body){overflow-x:auto}",
].join("");

/** A page of an agent brings all it needs: its scripts and styles stand in it, and its pictures too. */
export const PAGE_POLICY = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  "img-src data:",
  "connect-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-src 'none'",
  "object-src 'none'",
].join("; ");

/** JSON that can stand in a script of a page. */
export const jsonInScript = (value: unknown): string =>
  JSON.stringify(value).replaceAll("<", "\\u003c").replaceAll("\u2028", "\\u2028").replaceAll("\u2029", "\\u2029");
