import { AGENT_PREVIEW_LIMITS } from "@riziro/shared/limits";
import type { FilePreviewInspectionRequest, FilePreviewInspectionResult } from "@riziro/shared/messages";

/** A deck that an agent has opened for the person, in the viewer that shows it. */
export interface ShownDeck {
  filePath: string;
  /** "sha256:" and the digest of the bytes in the viewer. */
  revision: string;
  slideCount: number;
  /** From 1. */
  currentSlide(): number;
  scale(): number;
  /** One slide as a PNG in Base64. What the person sees stays as it is. */
  capture(slide: number): Promise<string>;
}

const decks = new Map<string, ShownDeck>();

/** The session's agent can look at this deck until the answered function is called. */
export function offerShownDeck(sessionId: string, deck: ShownDeck): () => void {
  decks.set(sessionId, deck);
  return () => {
    if (decks.get(sessionId) === deck) decks.delete(sessionId);
  };
}

const { maxPages, maxPayloadBytes } = AGENT_PREVIEW_LIMITS;

/** Pictures of slides out of the very viewer that the person sees. Fails in words for the agent. */
export async function capturePptxPreviewPages(
  request: FilePreviewInspectionRequest,
): Promise<FilePreviewInspectionResult> {
  const { requestId, sessionId, filePath, revision } = request;
  const deck = decks.get(sessionId);
  if (!deck) throw new Error("当前会话没有 ready 的用户可见 PPTX 正式预览");
  if (deck.filePath !== filePath) throw new Error("当前正式预览打开的不是请求文件");
  if (deck.revision !== revision) throw new Error("当前正式预览 revision 已过期，请重新调用 open_file_preview");

  const { slideCount } = deck;
  const images: { page: number; data: string; mediaType: string }[] = [];
  let payload = 0;
  for (const page of slidesFor(request, slideCount)) {
    const data = await deck.capture(page);
    payload += Math.floor(data.length * 0.75);
    if (payload > maxPayloadBytes) {
      throw new Error(`正式 PPTX 预览图像载荷超过 ${maxPayloadBytes} 字节上限，请缩小观察范围。`);
    }
    images.push({ page, data, mediaType: "image/png" });
  }
  if (images.length > 1 && images.every(({ data }) => data === images[0]!.data)) {
    throw new Error("正式 PPTX 预览返回的多页图像完全相同，拒绝作为视觉评价依据");
  }
  const currentSlide = Math.min(slideCount, Math.max(1, deck.currentSlide()));
  return { requestId, sessionId, filePath, revision, slideCount, currentSlide, scale: deck.scale(), images };
}

function slidesFor({ scope, page = 0 }: FilePreviewInspectionRequest, count: number): number[] {
  if (!(count >= 1)) throw new Error("正式 PPTX 预览未报告有效页数");
  switch (scope) {
    case "all":
      if (count > maxPages) {
        throw new Error(`PPTX 共 ${count} 页，超过单次全部观察上限 ${maxPages} 页；请改用 overview 或 page。`);
      }
      return Array.from({ length: count }, (_, index) => index + 1);
    case "page":
      if (page < 1 || page > count) throw new Error(`请求页码超出范围：${page}/${count}`);
      return [page];
    case "overview":
      return [...new Set([1, Math.ceil(count / 2), count])];
  }
}
