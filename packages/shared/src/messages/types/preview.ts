/** A file shown in a window of its own. */
export interface DetachedPreviewRequest {
  sessionId: string;
  filePath: string;
  dirPath: string;
  gitRoot?: string;
  previewOnly?: boolean;
  readOnly?: boolean;
  basePaths?: string[];
}

export interface DetachedPreviewData extends DetachedPreviewRequest {
  id: string;
  title: string;
}

export interface ScreenshotRequest {
  html: string;
  isDark?: boolean;
  width?: number;
  mode: "clipboard" | "file";
  css?: string;
  themeClass?: string;
}

export interface ScreenshotResult {
  success: boolean;
  message: string;
  filePath?: string;
}

/** One state of a visualization that an agent made. */
export interface VisualizationRef {
  sessionId: string;
  id: string;
  revision: string;
}

export interface VisualizationRecord {
  schemaVersion: 1;
  id: string;
  sessionId: string;
  toolCallId: string;
  sourceMessageId?: string;
  sourceText?: string;
  title: string;
  kind: "structure" | "comparison" | "data" | "explanation";
  format?: "html" | "fragment" | "chart";
  chart?: unknown;
  revision: string;
  recordVersion: number;
  summary: string;
  objects: { id: string; label: string; text?: string }[];
  createdAt: number;
  updatedAt: number;
}

/** A page tells how the preview went that an agent had asked for. */
export interface FormalPreviewReceipt {
  requestId: string;
  sessionId: string;
  filePath: string;
  revision: string;
  currentSlide?: number;
  scale?: number;
  status: "ready" | "error";
  slideCount?: number;
  error?: string;
}

/** What the hidden preview page has to draw. */
export interface AgentPreviewTask {
  id: string;
  fileName: string;
  kind: string;
  scope: "overview" | "page" | "all";
  page?: number;
  sourceUrl: string;
  text?: string;
}

/** Base64. */
export interface CapturedImage {
  data: string;
  mediaType: string;
}

export interface AgentPreviewResult {
  images: (CapturedImage & { page: number })[];
  warnings?: string[];
}

export interface AgentPreviewFailure {
  code?: string;
  message: string;
}
