/*
 * Declares, as one table keyed by channel name, the typed messages for showing, capturing and
 * reporting previews; nothing here handles them. Each row fixes the argument tuple and, for a
 * request, the answer type, then chains the method name that callers use and, where a Core serves
 * it, the service and operation. Rows without `servedByCore` name no Core operation. The
 * `agent-preview` rows talk with a page of that name: `render` pushes a task to it, while `ready`,
 * `result` and `error` are notices that carry no answer back. Outcomes therefore bring an `id` as
 * their first argument, since no reply ties them to a task.
 */
import { notice, push, request } from "./row";
import type { FileAccess } from "./types/file";
import type { ImageGenerationRecord } from "./types/picture";
import type {
  AgentPreviewFailure,
  AgentPreviewResult,
  AgentPreviewTask,
  CapturedImage,
  DetachedPreviewData,
  DetachedPreviewRequest,
  FilePreviewInspectionResult,
  FormalPreviewReceipt,
  ScreenshotRequest,
  ScreenshotResult,
} from "./types/preview";
import type { ShownVisualization, VisualizationRecord, VisualizationRef } from "./types/visualization";

/**
 * Shared by the four visualization rows that list, read, and load or save view state, so a change
 * here reaches all of them. `as const` keeps the value's type as the literal "session"; without it
 * TypeScript would widen it to `string`, which an option typed as a set of fixed words refuses.
 * The rows differ in shape: listing passes the session id as a bare string, the other three pass
 * an input object built on `VisualizationRef`.
 */
const ofSession = { about: "session" } as const;

/** Previews in windows of their own, pictures of pages, visualizations, and previews drawn for agents. */
export const previewMessages = {
  "preview:open-detached": request<[input: DetachedPreviewRequest], string | null>().as("openDetachedPreview"),
  "preview:get-detached-data": request<[previewId: string], DetachedPreviewData | null>().as("getDetachedPreviewData"),

  "screenshot:capture": request<[input: ScreenshotRequest], ScreenshotResult>().as("screenshotCapture"),

  "visualization:list": request<[sessionId: string], VisualizationRecord[]>()
    .servedByCore("domain", "listVisualizations", ofSession)
    .as("listVisualizations"),
  "visualization:read": request<[input: VisualizationRef], ShownVisualization>()
    .servedByCore("domain", "readVisualization", ofSession)
    .as("readVisualization"),
  "visualization:view-state": request<[input: VisualizationRef], Record<string, unknown>>()
    .servedByCore("domain", "readVisualizationViewState", ofSession)
    .as("readVisualizationViewState"),
  "visualization:save-view-state": request<[input: VisualizationRef & { state: Record<string, unknown> }]>()
    .servedByCore("domain", "saveVisualizationViewState", ofSession)
    .as("saveVisualizationViewState"),
  "visualization:export": request<[input: VisualizationRef], string | null>()
    .servedByCore("domain", "exportVisualization")
    .as("exportVisualization"),

  "agent-preview:capture": request<[id: string], CapturedImage>().as("capture").from("agent-preview"),
  "agent-preview:ready": notice().as("notifyReady").from("agent-preview"),
  "agent-preview:result": notice<[id: string, result: AgentPreviewResult]>().as("sendResult").from("agent-preview"),
  "agent-preview:error": notice<[id: string, payload: AgentPreviewFailure]>().as("sendError").from("agent-preview"),
  "agent-preview:render": push<[task: AgentPreviewTask]>().as("onRender").from("agent-preview"),

  "agent:file-preview-revision": request<[filePath: string, access?: FileAccess], string>()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("getAgentFilePreviewRevision"),
  "agent:file-preview-report": request<[report: FormalPreviewReceipt]>().as("reportAgentFilePreview"),
  "agent:file-preview-inspection-result": request<[result: FilePreviewInspectionResult]>().as(
    "reportAgentFilePreviewInspection",
  ),
  "agent:list-image-generations": request<[sessionId: string], ImageGenerationRecord[]>()
    .servedByCore("session")
    .as("listImageGenerations"),
  "agent:retry-image-generation": request<[sessionId: string, generationId: string], void>()
    .servedByCore("session")
    .as("retryImageGeneration"),
  "agent:stop-image-retry": request<[sessionId: string, generationId: string], void>()
    .servedByCore("session")
    .as("stopImageRetry"),
};
