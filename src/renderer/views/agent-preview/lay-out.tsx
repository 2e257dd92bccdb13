/*
 * Picks a way to draw the task's file, waits until the drawing has come to rest, and hands back a
 * page count with, where the format has them, ways to show another page and to clean up. Office
 * files are known by their name, the others by the task's `kind`, with plain text as the last
 * resort. A file that cannot be loaded or takes too long rejects, so the caller gets a preview
 * only after the wait has succeeded.
 */
import { AGENT_PREVIEW_LIMITS } from "@riziro/shared/limits";
import type { AgentPreviewTask } from "@riziro/shared/messages";
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { fetchText } from "../../lib/fetch-text";
import { loadOfficeViewer } from "../preview/office/load-office-viewer";
import { officeKindOf } from "../preview/office/office-viewer";
import { frameHtml, framePdf } from "./framed-preview";
import type { RenderedPreview } from "./rendered-preview";
import { withPictures } from "./markdown-pictures";
import { quietIn, settle, within } from "./settle";

const ELEMENT_LIMIT_MS = 20_000;

/** Draws the file in an empty place, and ends when it can be photographed. */
export async function layOut(place: HTMLElement, task: AgentPreviewTask): Promise<RenderedPreview> {
  const { fileName, kind, sourceUrl } = task;
  const officeKind = officeKindOf(fileName);
  // The name goes before `kind`. This branch and the PDF one return early, as neither needs the
  // `settle` at the end: `showOffice` does its own.
  if (officeKind) return showOffice(place, officeKind, sourceUrl);
  if (kind === "pdf") return framePdf(place, sourceUrl);
  const preview = await (kind === "markdown"
    ? showMarkdown(place, task.text ?? "", sourceUrl)
    : kind === "image"
      ? showImage(place, sourceUrl)
      : kind === "html"
        ? frameHtml(place, sourceUrl)
        : showText(place, task));
  await settle();
  return preview;
}

async function showOffice(
  place: HTMLElement,
  kind: NonNullable<ReturnType<typeof officeKindOf>>,
  sourceUrl: string,
): Promise<RenderedPreview> {
  const viewer = await loadOfficeViewer(kind, place, sourceUrl);
  await viewer.whenLaidOut?.();
  // A sheet has no page that could fit, only cells that are to be read.
  if (kind === "xlsx") viewer.setScale(1);
  else viewer.fitPage();
  // Waits only after the scale is set, so that the drawing awaited is the one at its final size.
  await viewer.whenDrawn();
  await settle();
  const { slideCount, pageCount, sheetCount } = viewer;
  return {
    pageCount: slideCount ?? pageCount ?? sheetCount ?? 1,
    async showPage(page) {
      // Pages count from 1, the viewer's indexes from 0: page 3 is index 2.
      const index = page - 1;
      if (viewer.scrollToSlide) viewer.scrollToSlide(index, { behavior: "auto" });
      else if (viewer.scrollToPage) viewer.scrollToPage(index, { behavior: "auto" });
      else await viewer.goToSheet?.(index);
      await viewer.whenDrawn();
      await settle();
    },
    dispose: () => viewer.destroy(),
  };
}

async function showElement(place: HTMLElement, element: ReactNode): Promise<RenderedPreview> {
  const root = createRoot(place);
  root.render(element);
  // Ends 600 ms after the last change, or after 1800 ms if nothing changes at all. Content that
  // keeps changing runs into the limit and rejects.
  await within(ELEMENT_LIMIT_MS, "预览渲染失败", quietIn(place));
  return { pageCount: 1, dispose: () => root.unmount() };
}

async function showMarkdown(place: HTMLElement, written: string, sourceUrl: string): Promise<RenderedPreview> {
  const [{ MarkdownArticle }, text] = await Promise.all([
    import("../preview/markdown/markdown-article"),
    withPictures(written, sourceUrl),
  ]);
  return showElement(place, <MarkdownArticle text={text} />);
}

async function showText(place: HTMLElement, { fileName, sourceUrl }: AgentPreviewTask): Promise<RenderedPreview> {
  const written = await fetchText(sourceUrl);
  // Only undefined counts as a failure; an empty file goes on and is drawn empty.
  if (written === undefined) throw new Error("嵌入预览加载失败");
  const text = written.slice(0, AGENT_PREVIEW_LIMITS.maxTextChars);
  // The part after the last dot decides: `a.b.CSV` gives a comma. Other endings find no separator
  // and are shown as plain text.
  const separator = { csv: ",", tsv: "\t" }[fileName.split(".").at(-1)!.toLowerCase()];
  if (!separator) return showElement(place, <pre className="font-mono text-control whitespace-pre-wrap">{text}</pre>);
  const { Table } = await import("../preview/text/table-view");
  return showElement(place, <Table text={text} separator={separator} />);
}

async function showImage(place: HTMLElement, sourceUrl: string): Promise<RenderedPreview> {
  const image = new Image();
  image.alt = "";
  image.className = "mx-auto block max-h-full max-w-full object-contain";
  const loaded = new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = () => reject(new Error("图片加载失败"));
  });
  image.src = sourceUrl;
  place.append(image);
  await loaded;
  return { pageCount: 1 };
}
