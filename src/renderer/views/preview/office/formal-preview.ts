import type { FormalPreviewReceipt } from "@riziro/shared/messages";
import { desktopAPI } from "../../../lib/desktop-api";

/** An agent has opened this very content for the person, and waits until it is shown. */
export type FormalPreview = Pick<FormalPreviewReceipt, "requestId" | "sessionId" | "filePath" | "revision">;

export function sendReceipt(preview: FormalPreview, receipt: Omit<FormalPreviewReceipt, keyof FormalPreview>): void {
  desktopAPI.reportAgentFilePreview({ ...preview, ...receipt }).catch((error: unknown) => {
    console.error("[OfficePreview] 正式预览回执失败:", error);
  });
}
