/** The page of the hidden window in which files are drawn for agents. Each task takes the place of the one before. */
import type { AgentPreviewApi, AgentPreviewResult, AgentPreviewTask } from "@riziro/shared/messages";
import { layOut } from "./lay-out";
import { PreviewRefusal, pagesFor, warningsFor, type RenderedPreview } from "./rendered-preview";

export function mountAgentPreviewRenderer(root: HTMLElement): void {
  const { agentPreviewAPI: host } = window as { agentPreviewAPI?: AgentPreviewApi };
  if (!host) return;
  root.className = "flex h-full items-start justify-center overflow-hidden p-6";
  // Paper, whatever the person's theme is.
  root.style.cssText = "background: #fff; color: #111";
  let end = () => {};
  host.onRender((task) => {
    end();
    end = begin(root, task, host);
  });
  host.notifyReady();
}

/** Answers how to end it: then its place is empty again, and nothing more is said about it. */
function begin(root: HTMLElement, task: AgentPreviewTask, host: AgentPreviewApi): () => void {
  const place = document.createElement("div");
  place.className = "h-[852px] w-[1200px] shrink-0 overflow-hidden";
  root.replaceChildren(place);
  let isOver = false;
  let preview: RenderedPreview | undefined;

  async function work(): Promise<void> {
    let fallback = "预览渲染失败";
    try {
      preview = await layOut(place, task);
      if (isOver) return preview.dispose?.();
      fallback = "截图失败";
      const result = await photograph(preview);
      if (!isOver) host.sendResult(task.id, result);
    } catch (error) {
      if (isOver) return;
      const message = (error instanceof Error && error.message) || fallback;
      host.sendError(task.id, { message, ...(error instanceof PreviewRefusal && { code: error.code }) });
    }
  }

  async function photograph(preview: RenderedPreview): Promise<AgentPreviewResult> {
    const images: AgentPreviewResult["images"] = [];
    const pages = pagesFor(task, preview);
    for (const page of pages) {
      if (isOver) break;
      await preview.showPage?.(page);
      images.push({ ...(await host.capture(task.id)), page });
    }
    const warnings = warningsFor(task, preview, pages.length);
    return { images, ...(warnings.length > 0 && { warnings }) };
  }

  void work();
  return () => {
    isOver = true;
    preview?.dispose?.();
    place.remove();
  };
}
