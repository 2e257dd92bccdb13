import { block } from "./markup";

/** What stands on a slide, in the deck's own measure. */
export interface SlideBox {
  left: number;
  top: number;
  width: number;
  height: number;
  html: string;
  /** What the box says, for who only reads. */
  text?: string;
  isPicture?: boolean;
}

interface DeckSize {
  width: number;
  height: number;
  unitsPerPoint: number;
}

const MAX_SLIDES = 200;
const share = (part: number, whole: number) => `${((part / whole) * 100).toFixed(2)}%`;

/** Slides as they are laid out. Type grows with the slide, so its sizes are shares of the slide's width. */
export function deckMarkup(
  { width, height, unitsPerPoint }: DeckSize,
  slides: readonly (readonly SlideBox[])[],
): string {
  const relative = (html: string) =>
    html.replace(/font-size:([\d.]+)pt/g, (_, points: string) => {
      return `font-size:${((Number(points) * unitsPerPoint * 100) / width).toFixed(2)}cqw`;
    });
  const pageWidth = Math.round((width / unitsPerPoint / 72) * 96);
  const sections = slides.slice(0, MAX_SLIDES).map((boxes) => {
    const content = boxes.map((box) => {
      const place = `left:${share(box.left, width)};top:${share(box.top, height)};width:${share(box.width, width)};`;
      const name = box.isPicture ? "slide-picture" : "slide-text";
      return `<div class="${name}" style="${place}height:${share(box.height, height)}">${relative(box.html)}</div>`;
    });
    return `<section class="slide" style="--page-width:${pageWidth}px;aspect-ratio:${width}/${height}">${content.join("")}</section>`;
  });
  const notice = slides.length > MAX_SLIDES ? block("office-preview-notice", `仅显示前 ${MAX_SLIDES} 页幻灯片`) : "";
  return notice + (sections.join("") || block("office-empty", "这个演示文稿没有可显示的内容"));
}
