import DOMPurify from "dompurify";
import type { Mermaid } from "mermaid";
import { messageOf } from "@riziro/shared";
import { darkColours, lightColours } from "./diagram-colours";
import { refusalOf, whileDrawing } from "./diagram-limits";
import { countDiagramNodes } from "./flowchart-size";
import { roundPolylineCorners } from "./polyline-corners";

/** Larger flowcharts are laid out by the slower layout that keeps them apart. */
const mostSimpleNodes = 30;

const loadingTags = ["img", "image", "use", "form", "input", "button", "video", "audio", "source"];

let renderer: Promise<Mermaid> | undefined;
let renderCount = 0;

/** Loads the renderer with its additions, once. After a failure the next diagram tries again. */
function registerDiagramExtensions(): Promise<Mermaid> {
  renderer ??= loadRenderer().catch((error: unknown) => {
    renderer = undefined;
    console.error("[Mermaid] 官方扩展注册失败，将在下次渲染时重试:", error);
    throw error;
  });
  return renderer;
}

async function loadRenderer(): Promise<Mermaid> {
  const [{ default: mermaid }, { default: elk }, { default: sequences }] = await Promise.all([
    import("mermaid"),
    import("@mermaid-js/layout-elk"),
    import("@mermaid-js/mermaid-zenuml"),
  ]);
  new MutationObserver(removeSequenceStyles).observe(document.head, { childList: true });
  mermaid.registerLayoutLoaders(elk);
  await mermaid.registerExternalDiagrams([sequences]);
  return mermaid;
}

/** The sequence add-on puts a style sheet into the page that its pictures do not need, and that overwrites our tokens. */
function removeSequenceStyles(): void {
  for (const sheet of document.head.querySelectorAll("style"))
    if (sheet.textContent.includes(".zenuml")) sheet.remove();
}

let queue: Promise<unknown> = Promise.resolve();

/** Draws a diagram. It comes back clean: no script, no link, nothing that would be fetched. */
export function renderMermaidSvg(source: string, isDark: boolean): Promise<string> {
  // The renderer has one set of settings, and the window gets a turn between two diagrams.
  const drawing = queue.then(() => draw(source, isDark));
  queue = drawing.catch(() => {}).then(() => new Promise((resolve) => setTimeout(resolve)));
  return drawing;
}

async function draw(source: string, isDark: boolean): Promise<string> {
  const refusal = refusalOf(source);
  if (refusal) throw new Error(refusal);
  const mermaid = await registerDiagramExtensions();
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: "strict",
    suppressErrorRendering: true,
    // The renderer measures labels in the page itself, before the result is cleaned.
    dompurifyConfig: { FORBID_TAGS: ["style", ...loadingTags], FORBID_ATTR: ["style", "background"] },
    // A diagram cannot bring its own style sheet.
    secure: [
      "secure",
      "securityLevel",
      "startOnLoad",
      "maxTextSize",
      "suppressErrorRendering",
      "maxEdges",
      "themeCSS",
      "dompurifyConfig",
      "fontFamily",
      "altFontFamily",
    ],
    flowchart: { defaultRenderer: countDiagramNodes(source) > mostSimpleNodes ? "elk" : "dagre-wrapper" },
    theme: isDark ? "dark" : "default",
    themeVariables: { ...(isDark ? darkColours : lightColours), fontSize: getComputedStyle(document.body).fontSize },
    fontFamily: getComputedStyle(document.body).fontFamily,
  });
  const { svg } = await whileDrawing(source, () =>
    mermaid.render(`riziro-mermaid-${Date.now()}-${++renderCount}`, source).catch((error: unknown) => {
      throw /^Edge limit/.test(messageOf(error)) ? new Error("连线太多") : error;
    }),
  );
  const clean = DOMPurify.sanitize(roundPolylineCorners(svg), {
    USE_PROFILES: { svg: true, svgFilters: true, html: true },
    ADD_TAGS: ["foreignobject"],
    ADD_ATTR: ["dominant-baseline"],
    // Some renderers place a node by its link, so the link stays and leads nowhere.
    FORBID_ATTR: ["href", "xlink:href", "target"],
    FORBID_TAGS: loadingTags,
    HTML_INTEGRATION_POINTS: { foreignobject: true },
  });
  if (!/^\s*<svg[\s>][\s\S]*<\/svg>\s*$/.test(clean)) throw new Error("Mermaid 输出了无效 SVG");
  return clean;
}
