/** What is known of a diagram before it is drawn, on the window's own thread and from a model's words. */

const refusals: [applies: (source: string) => boolean, reason: string][] = [
  [(source) => source.length > 30_000, "内容太长"],
  // The renderer fetches these while it measures, before its result can be cleaned.
  [(source) => /@\{[^}]*\bimg\W{0,3}:|^[ \t]*properties .*icon/m.test(source), "图表里不能加载图片"],
  [(source) => /^[ \t]*block/m.test(source) && /(?:[\w\])}]:|columns +)\d{4}/.test(source), "格子太多"],
];

export function refusalOf(source: string): string | undefined {
  return refusals.find(([applies]) => applies(source))?.[1];
}

/** The diagram that this page draws: its mark is the page's own, and says nothing yet. */
let underWay: string | undefined;

const markOf = (source: string) => `riziro-drawing:${source}`;

/** Leaves a mark while it draws. One that is found later means that the window did not live through this diagram. */
export async function whileDrawing<Result>(source: string, draw: () => Promise<Result>): Promise<Result> {
  underWay = source;
  localStorage.setItem(markOf(source), "");
  try {
    return await draw();
  } finally {
    localStorage.removeItem(markOf(source));
  }
}

/** Such a diagram is drawn only when the reader asks for it. */
export function mayTakeLong(source: string): boolean {
  return source.length > 4_000 || (source !== underWay && localStorage.getItem(markOf(source)) !== null);
}
