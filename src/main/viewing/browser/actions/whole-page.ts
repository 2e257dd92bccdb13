/** To whoever reads a page its frames are a part of it. */
import type { ExtractInput, PageCondition, PageVisitor } from "@riziro/shared/page-visitor";
import type { PageFrame } from "../page/frames";
import type { LivePage } from "../page/live-page";

interface Reading {
  page: LivePage;
  signal: AbortSignal;
}

type Extracted = ReturnType<PageVisitor["extract"]>;

/** The first frame in which that holds. */
export async function frameWhere(condition: PageCondition, { page, signal }: Reading): Promise<PageFrame | undefined> {
  if (await page.visit(page.mainFrame, signal)("holds", condition)) return page.mainFrame;
  if (condition.kind === "url") return undefined;
  const [, ...inner] = await page.frames(signal);
  for (const frame of inner) {
    // The frame may be gone by now.
    if (
      await page
        .visit(frame, signal)("holds", condition)
        .catch(() => false)
    )
      return frame;
  }
  return undefined;
}

/** The frame that has such an element; the page itself when none has, or none is asked for. */
export async function frameWith(selector: string, reading: Reading): Promise<PageFrame> {
  const frame = selector ? await frameWhere({ kind: "selector", value: selector }, reading) : undefined;
  return frame ?? reading.page.mainFrame;
}

export async function extractFromAll(input: ExtractInput, { page, signal }: Reading): Promise<Extracted> {
  const own = await page.visit(page.mainFrame, signal)("extract", input);
  const [, ...inner] = await page.frames(signal);
  const others = await Promise.all(
    inner.map((frame) =>
      page
        .visit(frame, signal)("extract", input)
        .catch((): Extracted => nothing),
    ),
  );
  const all = [own, ...others.filter(({ items }) => items.some(saysSomething))];
  const total = all.reduce((sum, each) => sum + each.total, 0);
  const items = all.flatMap((each) => each.items).slice(0, input.limit);
  return { items, total, truncated: total > items.length || all.some(({ truncated }) => truncated) };
}

const nothing: Extracted = { items: [], truncated: false, total: 0 };
/** Many frames only count visitors. */
const saysSomething = (item: unknown) => (item as { text?: string }).text !== "";
