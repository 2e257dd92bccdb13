/*
 * Answers two kinds of event in the agents' stream. A preview request opens a file in this window;
 * an inspection request has slides captured from the deck that is shown for the session. Each
 * inspection sends one report to the host, with pictures or an error, whereas an opening is
 * reported from here only when it fails.
 */
import type { AgentStreamEnvelope, PreviewRequest } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { elsewhere } from "../../lib/hands";
import { askedFrom } from "../agents/asked-from";
import type { Store } from "../core-target/core-target-atoms";
import { closeTabsOf } from "../sessions/close-tabs-of";
import { tabsAtom } from "../tabs/tab-atoms";
import type { TabRecord } from "../tabs/tab-record";
import { frontSessionIdAtom } from "../tabs/work-surfaces";
import { openFilePreview } from "./open-file-preview";
import { filePreviewStatesAtom } from "./preview-state";
import { capturePptxPreviewPages } from "./shown-decks";

/** Shows the person what an agent wants to show, and lets the agent look at it. */
export function followPreviews(store: Store): () => void {
  function open(request: PreviewRequest): void {
    const { requestId, sessionId, revision, filePath, basePaths, readOnly, isCopy } = request;
    const file = { filePath, basePaths, readOnly, ...(isCopy && { isCopy }) };
    const state = { ...file, previewRequestId: requestId, previewRevision: revision };
    // Read before the opening, which can itself change what is in front. It decides whether the
    // preview may take the front or is opened as from elsewhere.
    const isInFront = store.get(frontSessionIdAtom) === sessionId;
    try {
      const tabId = openFilePreview(store, sessionId, state, isInFront ? askedFrom(sessionId) : elsewhere);
      if (tabId && isCopy) closeTabsOf(store, olderCopies(store, tabId));
      if (tabId) return;
      // An empty id means that this window has no tab for the file. Thrown here, it takes the same
      // way to the host as a failure inside the opening.
      throw new Error("独立窗口暂不支持文件预览，请在主窗口打开");
    } catch (error) {
      const receipt = { requestId, sessionId, filePath, revision, error: failureText(error) };
      tell(desktopAPI.reportAgentFilePreview({ ...receipt, status: "error" }));
    }
  }

  return desktopAPI.onAgentStreamEvent(({ sessionId, payload }: AgentStreamEnvelope) => {
    if (payload.kind !== "riziro_event") return;
    const { event } = payload;
    if (event.type === "preview_requested") open(event);
    if (event.type !== "preview_inspection_requested") return;
    const { requestId, filePath, revision } = event.request;
    // The capture is an async function, so its refusals arrive as rejections too and become an
    // ordinary result with an error. What `tell` catches afterwards is a report that did not get
    // through.
    const result = capturePptxPreviewPages(event.request).catch((error: unknown) => {
      return { requestId, sessionId, filePath, revision, error: failureText(error) };
    });
    tell(result.then(desktopAPI.reportAgentFilePreviewInspection));
  });
}

/** The tabs with earlier versions of the file that `tabId` shows. */
function olderCopies(store: Store, tabId: string): string[] {
  const tabs = store.get(tabsAtom);
  const states = store.get(filePreviewStatesAtom);
  const shown = tabs.find(({ id }) => id === tabId);
  // A tab's id comes from session and path, so a copy at a new path gets a new tab. Session and
  // title tie it to the earlier ones; a tab whose state is not marked as a copy stays open.
  const isOlder = ({ id, sessionId, title }: TabRecord) =>
    id !== tabId && sessionId === shown?.sessionId && title === shown.title && states.get(id)?.isCopy === true;
  return tabs.filter(isOlder).map(({ id }) => id);
}

function tell(receipt: Promise<unknown>): void {
  receipt.catch((error: unknown) => console.error("[OfficePreview] 正式预览回执失败:", error));
}
