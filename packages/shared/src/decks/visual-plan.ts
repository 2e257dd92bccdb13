/** One hero visual for every slide, settled before the deck is built. */

export type HeroVisual = "real_image" | "chart" | "diagram" | "data_typography";

export interface DeckVisualPlan {
  deckIntent: string;
  slides: DeckVisualSlide[];
}

interface DeckVisualSlide {
  slideNumber: number;
  slidePurpose: string;
  heroVisual: HeroVisual;
  /** What to look for, for a real image. */
  materialQuery?: string;
  /** Why there is no image, for everything else. */
  fallbackReason?: string;
}

interface DeckOutlineEntry {
  slideNumber?: number;
  title: string;
  purpose?: string;
}

const MAXIMUM_QUERY_LENGTH = 200;

/** The first row with a word of the purpose decides: a trend among customers is a chart. */
const visualsByWord: [HeroVisual, string[]][] = [
  ["chart", ["趋势", "增长", "下降", "比例", "数据", "指标", "metric", "trend", "growth"]],
  ["diagram", ["流程", "路径", "架构", "机制", "roadmap", "process", "architecture"]],
  ["real_image", "案例 场景 客户 产品 工厂 团队 人物 地点 case customer product".split(" ")],
];

export function buildDeckVisualPlan(deckIntent: string, outline: readonly DeckOutlineEntry[]): DeckVisualPlan {
  if (deckIntent.trim() === "") throw new Error("deckIntent 必填");
  if (outline.length === 0) throw new Error("至少需要一页大纲");
  return {
    deckIntent: deckIntent.trim(),
    slides: outline.map((entry, index) => {
      const slidePurpose = (entry.purpose || entry.title).trim();
      const heroVisual = chooseHeroVisual(slidePurpose);
      return {
        slideNumber: entry.slideNumber ?? index + 1,
        slidePurpose,
        heroVisual,
        ...(heroVisual === "real_image"
          ? { materialQuery: `${deckIntent} ${slidePurpose}`.slice(0, MAXIMUM_QUERY_LENGTH) }
          : { fallbackReason: "本页以内容结构或量化信息作为主视觉，避免使用无关库存图。" }),
      };
    }),
  };
}

function chooseHeroVisual(purpose: string): HeroVisual {
  const text = purpose.toLowerCase();
  return visualsByWord.find(([, words]) => words.some((word) => text.includes(word)))?.[0] ?? "data_typography";
}
