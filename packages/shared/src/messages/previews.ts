import { notice, push, request } from "./row";

export const previewMessages = {
  "preview:open-detached": request<[input: unknown]>().as("openDetachedPreview"),
  "preview:get-detached-data": request<[previewId: string]>().as("getDetachedPreviewData"),

  "screenshot:capture": request<[input: unknown]>().as("screenshotCapture"),

  "visualization:list": request<[sessionId: string]>().scoped("listVisualizations"),
  "visualization:read": request<[input: unknown]>().scoped("readVisualization"),
  "visualization:view-state": request<[input: unknown]>().scoped("readVisualizationViewState"),
  "visualization:save-view-state": request<[input: unknown]>().scoped("saveVisualizationViewState"),
  "visualization:export": request<[input: unknown]>().scoped("exportVisualization"),

  "agent-preview:capture": request<[id: string]>().as("capture").from("agent-preview"),
  "agent-preview:ready": notice().as("notifyReady").from("agent-preview"),
  "agent-preview:result": notice<[id: string, result: unknown]>().as("sendResult").from("agent-preview"),
  "agent-preview:error": notice<[id: string, payload: unknown]>().as("sendError").from("agent-preview"),
  "agent-preview:render": push<[payload: unknown]>().as("onRender").from("agent-preview"),

  "agent:file-preview-revision": request<[filePath: string, access?: unknown]>().as("getAgentFilePreviewRevision"),
  "agent:file-preview-report": request<[report: unknown]>().as("reportAgentFilePreview"),
  "agent:file-preview-inspection-result": request<[result: unknown]>().as("reportAgentFilePreviewInspection"),
  "agent:list-image-generations": request<unknown[]>(),
  "agent:retry-image-generation": request<unknown[]>(),
};
