/** Looks at a finished PPTX: does it show what was planned, or only text in boxes? */
import type { DeckVisualPlan, HeroVisual } from "./visual-plan";

/** In hundredths of a point. */
const LARGE_TYPE = 3600;

/**
 * The audit needs no more than entry names and a way to read one as text, so opening the archive
 * is left to the caller. `readText` may answer at once or with a promise, since its result is
 * awaited.
 */
interface PptxPackage {
  filePath: string;
  entryNames: readonly string[];
  readText(entryName: string): string | Promise<string>;
}

export interface DeckAudit {
  filePath: string;
  slideCount: number;
  mediaCount: number;
  chartCount: number;
  embeddedCount: number;
  needsRevision: boolean;
  reasons: string[];
  slides: SlideAudit[];
}

interface SlideAudit {
  slideNumber: number;
  imageCount: number;
  chartCount: number;
  shapeCount: number;
  textCount: number;
  heroVisual?: HeroVisual;
  issues: string[];
}

/**
 * Counts media and charts from entry names alone, then reads the slides one after another and
 * gathers their issues behind the reasons for the whole deck. A single reason sets
 * `needsRevision`. If `readText` fails for one slide, the whole audit rejects.
 */
export async function auditPptxPackage(deck: PptxPackage, plan?: DeckVisualPlan): Promise<DeckAudit> {
  const countEntries = (pattern: RegExp) => deck.entryNames.filter((name) => pattern.test(name)).length;
  const mediaCount = countEntries(/^ppt\/media\/[^/]+$/);
  const chartCount = countEntries(/^ppt\/charts\/chart\d+\.xml$/);

  const slides: SlideAudit[] = [];
  for (const [index, name] of slideEntries(deck.entryNames).entries()) {
    // The position after sorting, not the number in the file name: with slide2.xml and slide10.xml
    // alone, these become slides 1 and 2. The plan is searched by this position.
    const slideNumber = index + 1;
    const heroVisual = plan?.slides.find((slide) => slide.slideNumber === slideNumber)?.heroVisual;
    slides.push(auditSlide(slideNumber, await deck.readText(name), heroVisual));
  }

  const reasons: string[] = [];
  if (slides.length === 0) reasons.push("PPTX 中没有可审计的幻灯片");
  if (mediaCount === 0 && chartCount === 0) reasons.push("整套 PPT 没有嵌入图片或原生图表，属于模板化形状输出");
  if (plan && plan.slides.length !== slides.length) reasons.push("视觉计划页数与实际 PPT 页数不一致");
  for (const { slideNumber, issues } of slides)
    reasons.push(...issues.map((issue) => `第 ${slideNumber} 页：${issue}`));

  return {
    filePath: deck.filePath,
    slideCount: slides.length,
    mediaCount,
    chartCount,
    embeddedCount: countEntries(/^ppt\/embeddings\/[^/]+$/),
    needsRevision: reasons.length > 0,
    reasons,
    slides,
  };
}

function slideEntries(entryNames: readonly string[]): string[] {
  return entryNames
    .flatMap((name) => {
      const number = /^ppt\/slides\/slide(\d+)\.xml$/.exec(name)?.[1];
      // An empty array makes `flatMap` drop entries that are no slides, such as those under
      // "_rels". Numbers are compared as numbers, since as text slide10 would come before slide2.
      return number ? [{ name, number: Number(number) }] : [];
    })
    .sort((first, second) => first.number - second.number)
    .map(({ name }) => name);
}

function auditSlide(slideNumber: number, xml: string, heroVisual: HeroVisual | undefined): SlideAudit {
  const count = (pattern: RegExp) => xml.match(pattern)?.length ?? 0;
  // The lookahead demands that the tag name ends there; otherwise `<p:sp` below would also count
  // `<p:spPr>`.
  const imageCount = count(/<a:blip(?=[\s/>])/g);
  const chartCount = count(/<c:chart(?=[\s/>])/g);
  const shapeCount = count(/<p:sp(?=[\s/>])/g);
  const textCount = count(/<a:t>/g);

  const issues: string[] = [];
  if (heroVisual === "real_image" && imageCount === 0) issues.push("视觉计划要求真实图片，但该页未嵌入图片");
  // Three or more texts are accepted in place of a planned chart.
  if (heroVisual === "chart" && chartCount === 0 && textCount < 3) {
    issues.push("视觉计划要求图表，但该页未发现图表或足够的数据主视觉");
  }
  // Starts at five texts. A slide planned with a real image can get this issue on top of the one
  // above.
  if (imageCount === 0 && chartCount === 0 && shapeCount > 0 && textCount > 4 && !isDrawn(xml)) {
    issues.push("该页主要由文本与几何形状构成，缺少可验证主视觉");
  }
  const counts = { slideNumber, imageCount, chartCount, shapeCount, textCount };
  return { ...counts, ...(heroVisual && { heroVisual }), issues };
}

/** A table, a figure in large type or a diagram is a main visual, too. Text in boxes, round or not, is none. */
const isDrawn = (xml: string): boolean =>
  /<a:tbl[\s>]|<p:cxnSp[\s>]|\sprst="(?:homePlate|chevron|flowChart|\w*Arrow)/.test(xml) ||
  [...xml.matchAll(/\ssz="(\d+)"/g)].some(([, size]) => Number(size) >= LARGE_TYPE);
