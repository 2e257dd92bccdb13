/** What every visualization stands on, in its frame and in an exported file. It comes last, so it only says what must be. */
export const LAYOUT_RULES = [
  "*,::before,::after{box-sizing:border-box}",
  "html,body{height:auto!important;min-height:0!important;margin:0!important;background:transparent}",
  "html{overflow:hidden;color:var(--foreground);font-family:var(--riziro-font,system-ui,sans-serif);font-size:14px;line-height:1.6}",
  // Inside of the frame, so that it does not cut off what marks the focus.
  "body{display:flow-root;padding:12px 14px;overflow-wrap:anywhere}",
  "img,svg,canvas{max-width:100%}",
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
