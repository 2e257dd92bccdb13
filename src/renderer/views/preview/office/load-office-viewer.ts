import type { OfficeKind, OfficeViewer, OfficeViewerEvents } from "./office-viewer";
import type { OpenViewer } from "./viewers/common";

const viewers: Record<OfficeKind, () => Promise<OpenViewer>> = {
  docx: async () => (await import("./viewers/docx")).openDocx,
  xlsx: async () => (await import("./viewers/xlsx")).openXlsx,
  pptx: async () => (await import("./viewers/pptx")).openPptx,
};

/** More than this is not worth the wait, nor the memory. */
const largestFile = 200 * 1024 * 1024;

/**
 * Shows a document in an element, which must have a size. `source` is an address that the page may fetch. What the
 * viewer reports while it loads makes the loading fail.
 */
export async function loadOfficeViewer(
  kind: OfficeKind,
  container: HTMLElement,
  source: string,
  events: Partial<OfficeViewerEvents> = {},
): Promise<OfficeViewer> {
  const [open, { withMendedPictures }, bytes] = await Promise.all([
    viewers[kind](),
    import("./viewers/mended-pictures"),
    bytesOf(source),
  ]);
  let failure: Error | undefined;
  const viewer = await open(container, withMendedPictures(bytes), {
    onScaleChange: (scale) => events.onScaleChange?.(scale),
    onVisiblePartChange: (index, count) => events.onVisiblePartChange?.(index, count),
    onError(error) {
      failure ??= error;
      events.onError?.(error);
    },
  });
  if (!failure) return viewer;
  viewer.destroy();
  throw failure;
}

async function bytesOf(source: string): Promise<ArrayBuffer> {
  const response = await fetch(source);
  if (!response.ok) throw new Error("无法读取 Office 文件");
  if (Number(response.headers.get("content-length")) > largestFile) {
    await response.body?.cancel();
    throw new Error("文件过大，请用默认应用打开");
  }
  return response.arrayBuffer();
}
