/**
 * What shows which files, in tabs, in windows, and as `viewer.html` in the tabs of the browser. Only what is in sight
 * of a long text or comparison is drawn. Changed text waits with the host until it is saved, and a save
 * names the text that it began from.
 */
import type { PreviewViewer } from "@riziro/shared/preview";
import { lazy, type ComponentType } from "react";
import type { PreviewViewProps } from "./preview-view";

const text = lazy(async () => ({ default: (await import("./text/text-view")).TextView }));
const markdown = lazy(async () => ({ default: (await import("./markdown/markdown-view")).MarkdownView }));
const html = lazy(async () => ({ default: (await import("./html/html-view")).HtmlView }));
const pdf = lazy(async () => ({ default: (await import("./pdf/pdf-view")).PdfView }));
const image = lazy(async () => ({ default: (await import("./image/image-view")).ImageView }));
const office = lazy(async () => ({ default: (await import("./office/office-view")).OfficePreview }));
const longTail = lazy(async () => ({ default: (await import("./long-tail/long-tail-view")).LongTailView }));

/** What shows which files. Each view is loaded when one is first shown. */
export const previewViews: Partial<Record<PreviewViewer, ComponentType<PreviewViewProps>>> = {
  text,
  markdown,
  html,
  image,
  pdf,
  "docx-ooxml": office,
  "xlsx-ooxml": office,
  "pptx-ooxml": office,
  "long-tail": longTail,
} satisfies Record<Exclude<PreviewViewer, "none">, unknown>;
