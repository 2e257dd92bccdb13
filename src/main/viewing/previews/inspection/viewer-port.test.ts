/*
 * Checks the port from both ends: a test opens or inspects, then reports an answer as the page
 * would, and looks at how the wait settles. Requests and answers are spread from one shared
 * identity, so a table row names only what is to go wrong. Timers are faked, so the limit can pass
 * without waiting.
 */
import type { FilePreviewInspectionResult, FormalPreviewReceipt, PreviewRequest } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createViewerPort } from "./viewer-port";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const identity = { requestId: "r", sessionId: "s", filePath: "/a.pptx", revision: "sha256:1" };
const request: PreviewRequest = { type: "preview_requested", ...identity, basePaths: [], readOnly: true };
const inspection = { ...identity, scope: "overview" as const };
const image = { page: 1, data: "AAAA", mediaType: "image/png" };

// Each row spoils a single field of a good receipt for three slides, so `currentSlide: 4` is one
// past the end.
test.each<[Partial<FormalPreviewReceipt>, string]>([
  [{ filePath: "/b.pptx" }, "正式 PPTX 预览回执与当前会话或文件不匹配"],
  [{ revision: "sha256:0" }, "正式 PPTX 预览已过期：viewer revision 与磁盘文件不一致"],
  [{ status: "error" }, "正式 PPTX 预览加载失败"],
  [{ slideCount: 0 }, "正式 PPTX viewer ready 回执缺少有效页数"],
  [{ currentSlide: 4 }, "正式 PPTX viewer ready 回执页码无效"],
])("a receipt with %j ends the wait", async (fault, message) => {
  const port = createViewerPort(() => {});
  // The wait must exist before the report, or there would be nobody to take it.
  const opened = expect(port.open(request)).rejects.toThrow(message);
  const receipt = { ...identity, status: "ready" as const, slideCount: 3, currentSlide: 1 };
  // A faulty receipt still finds its waiter, so the report answers true. That uses the wait up,
  // and a good receipt with the same id then comes too late.
  expect(port.reportReady({ ...receipt, ...fault })).toBe(true);
  expect(port.reportReady(receipt)).toBe(false);
  await opened;
});

// `toThrow` looks for part of a message, so the first row gives only the beginning of the
// sentence.
test.each<[object, string]>([
  [{ error: "当前会话没有 ready 的用户可见 PPTX 正式预览" }, "当前会话没有 ready"],
  [{ slideCount: 3, images: [] }, "正式 PPTX 预览观察没有返回有效页图"],
  [{ slideCount: 3, images: [{ ...image, page: 0 }] }, "正式 PPTX 预览观察返回了无效页码或空图像"],
])("an inspection with %j fails", async (answer, message) => {
  const port = createViewerPort(() => {});
  const inspected = expect(port.inspect(inspection)).rejects.toThrow(message);
  // Rows are typed as plain objects, so the cast is what lets them stand as answers.
  port.reportInspection({ ...identity, ...answer } as FilePreviewInspectionResult);
  await inspected;
});

test("the page is asked, and whoever waits too long or for a host that ends is told", async () => {
  const emit = vi.fn();
  const port = createViewerPort(emit);
  const seen = port.inspect(inspection);
  // The request is emitted within the call itself, so it can be looked for before anything is
  // awaited.
  expect(emit).toHaveBeenCalledWith("s", { type: "preview_inspection_requested", request: inspection });
  port.reportInspection({ ...identity, slideCount: 1, images: [image] });
  expect(await seen).toMatchObject({ images: [image] });

  const late = expect(port.open(request)).rejects.toThrow("正式 PPTX 预览加载超时");
  // The port was made without a limit of its own, so its default applies.
  await vi.advanceTimersByTimeAsync(20_000);
  await late;
  const closed = expect(port.open(request)).rejects.toThrow("正式 PPTX 预览会话已关闭");
  port.dispose();
  await closed;

  // A question that cannot be sent ends its wait at once, without the clock moving, and the report
  // below finds nobody.
  emit.mockImplementation(() => {
    throw new Error("没有窗口");
  });
  await expect(port.open(request)).rejects.toThrow("没有窗口");
  expect(port.reportReady({ ...identity, status: "ready" })).toBe(false);
});
