/*
 * Turns lists of slide texts into preview HTML and plain text, taking the first text of each slide
 * as its heading. Both results stop at the same limit, but only the HTML says so.
 */
import { block, escaped } from "./markup";

const MAX_SLIDES = 200;

/** A deck by its words: each slide's title and the points below it. */
export function slidesMarkup(title: string, slides: readonly (readonly string[])[]): { html: string; text: string } {
  const shown = slides.slice(0, MAX_SLIDES);
  // The fallback heading applies only to a slide with no texts; an empty first text stays an empty
  // heading.
  const sections = shown.map(([heading = "（无标题）", ...points], index) => {
    const list = points.map((point) => `<li>${escaped(point)}</li>`).join("");
    return `<section class="office-slide">${block("office-slide-index", `幻灯片 ${index + 1}`)}<h3>${escaped(heading)}</h3>${
      list ? `<ul>${list}</ul>` : block("office-empty", "这页没有更多可提取文本")
    }</section>`;
  });
  return {
    html: block(
      "office-preview office-preview-presentation",
      block("office-preview-title", escaped(title)) +
        (slides.length > MAX_SLIDES ? block("office-preview-notice", `仅显示前 ${MAX_SLIDES} 页幻灯片`) : "") +
        (sections.join("") || block("office-empty", "这个 PPTX 没有可提取的文本内容")),
    ),
    text: shown.flatMap((texts, index) => [`幻灯片 ${index + 1}`, ...texts]).join("\n"),
  };
}
