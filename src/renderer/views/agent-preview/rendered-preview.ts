import { AGENT_PREVIEW_LIMITS } from "@riziro/shared/limits";
import type { AgentPreviewFailure, AgentPreviewTask } from "@riziro/shared/messages";

/** A file as it has been laid out, with its first page in view. */
export interface RenderedPreview {
  readonly pageCount: number;
  /** Brings a page into view, counted from 1. Absent where there is only one view to be had. */
  showPage?(page: number): Promise<void>;
  dispose?(): void;
}

/** A failure that the agent can mend by asking for something else. */
export class PreviewRefusal extends Error {
  constructor(
    readonly code: AgentPreviewFailure["code"],
    message: string,
  ) {
    super(message);
  }
}

const OVERVIEW_PAGES = 12;

/** Which pages are to be photographed. What it throws is a sentence for the agent. */
export function pagesFor(
  { scope, page = 0 }: Pick<AgentPreviewTask, "scope" | "page">,
  { pageCount, showPage }: RenderedPreview,
): number[] {
  if (!Number.isInteger(pageCount) || pageCount < 1) throw new Error("预览没有返回有效页数");
  if (scope === "page") {
    if (page < 1 || page > pageCount) {
      throw new PreviewRefusal("page_out_of_range", `页码 ${page} 超出范围（共 ${pageCount} 页）`);
    }
    if (page > 1 && !showPage) throw new PreviewRefusal("page_out_of_range", `页码 ${page} 超出当前格式可检查范围`);
    return [page];
  }
  const { maxPages } = AGENT_PREVIEW_LIMITS;
  if (scope === "all" && pageCount > maxPages)
    throw new PreviewRefusal("render_budget_exceeded", `页数超过 ${maxPages} 页限制`);
  if (scope === "all" && pageCount > 1 && !showPage) throw new Error("该格式当前无法逐页截图");
  const last = scope === "all" ? pageCount : Math.min(pageCount, showPage ? OVERVIEW_PAGES : 1);
  return Array.from({ length: last }, (_, index) => index + 1);
}

export function warningsFor(
  { scope }: Pick<AgentPreviewTask, "scope">,
  { pageCount, showPage }: RenderedPreview,
  captured: number,
): string[] {
  const isCut = scope === "overview" && pageCount > captured;
  return [
    ...(isCut ? [`概览仅包含前 ${captured} 页（共 ${pageCount} 页）；可用 scope=all 或 scope=page 继续检查。`] : []),
    ...(!showPage && scope !== "page" ? ["该格式当前返回单个渲染视口。"] : []),
  ];
}
