/** The document whose picture is taken: a copy of what a page shows, with its styles and nothing that acts. */

interface ScreenshotContent {
  html: string;
  css: string;
  themeClass: string;
  isDark: boolean;
}

export const PADDING = { vertical: 32, horizontal: 32 };

export function buildScreenshotDocument(
  { html, css, themeClass, isDark }: ScreenshotContent,
  /** Our own schemes that hold pictures. */
  assetSources: readonly string[],
): string {
  const theme = themeClass.replace(/["<>]/g, "");
  const background = isDark ? "#111827" : "#ffffff";
  const assets = ["'self'", "data:", "blob:", ...assetSources, "https:", "http:"].join(" ");
  const policy = [
    "default-src 'none'",
    `img-src ${assets}`,
    `media-src ${assets}`,
    "font-src 'self' data: https: http:",
    "style-src 'unsafe-inline'",
    ...["script-src", "connect-src", "frame-src", "object-src", "base-uri", "form-action"].map(
      (one) => `${one} 'none'`,
    ),
  ].join("; ");
  return `<!doctype html>
<html lang="zh-CN" class="${theme}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<style>${css.replace(/<\/(style\s*>)/gi, "<\\/$1")}</style>
<style>
*, *::before, *::after { box-sizing: border-box; }
html, body { margin: 0; height: auto; overflow: visible; background: ${background}; -webkit-font-smoothing: antialiased; text-rendering: geometricPrecision; }
::-webkit-scrollbar { display: none; }
img, video, canvas, svg { max-width: 100%; }
.riziro-screenshot-wrapper { width: fit-content; max-width: 100%; margin: 0 auto; padding: ${PADDING.vertical}px ${PADDING.horizontal}px; background: ${background}; }
.riziro-screenshot-sheet { width: fit-content; max-width: 100%; margin: 0 auto; background: ${background}; }
.riziro-screenshot-sheet [contenteditable] { outline: none; }
.riziro-screenshot-sheet .ProseMirror-selectednode { outline: none; }
.riziro-screenshot-sheet .selectedCell::after { display: none; }
</style>
</head>
<body class="${theme}">
<div class="riziro-screenshot-wrapper"><main class="riziro-screenshot-sheet">${sanitizeScreenshotHtml(html)}</main></div>
</body>
</html>`;
}

const framing = "(?:iframe|object|embed|base|form)";

/** No script would run anyway: this only keeps what frames and forms would draw out of the picture. */
export function sanitizeScreenshotHtml(html: string): string {
  return html
    .replace(/<script\b[^>]*>[\s\S]*?<\/script\s*>/gi, "")
    .replace(new RegExp(`<${framing}\\b[^>]*>[\\s\\S]*?</${framing}\\s*>`, "gi"), "")
    .replace(new RegExp(`<${framing}\\b[^>]*>`, "gi"), "")
    .replace(/<meta\b[^>]*http-equiv\s*=\s*["']?\s*refresh[^>]*>/gi, "")
    .replace(tag, (found) => found.replace(handlerOrText, (_, text: string | undefined) => text ?? ""));
}

/** Only what stands in one can act: the words of a document may be about ` onload=` as well. */
const tag = /<[a-z](?:"[^"]*"|'[^']*'|[^"'>])*>/gi;
const handlerOrText = /\son[\w-]*\s*=\s*(?:"[^"]*"|'[^']*'|[^\s>]+)|("[^"]*"|'[^']*')/gi;
