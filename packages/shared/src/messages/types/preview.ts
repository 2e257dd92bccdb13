/** A file shown in a window of its own. */
export interface DetachedPreviewRequest {
  sessionId: string;
  filePath: string;
  dirPath: string;
  gitRoot?: string;
  baseRef?: string;
  previewOnly?: boolean;
  readOnly?: boolean;
  basePaths?: readonly string[];
  line?: number;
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

/** An agent wants the person to see a file. A page that shows the session opens it. */
export interface PreviewRequest {
  type: "preview_requested";
  requestId: string;
  sessionId: string;
  /** A real path. */
  filePath: string;
  /** "sha256:" and the digest of the file's bytes. */
  revision: string;
  /** The folders that the agent works in, the working folder first. */
  basePaths: string[];
  readOnly: boolean;
  /** Of a file on a Core: a later version of it comes as another copy, in this one's place. */
  isCopy?: true;
}

/** An agent wants to see slides as the person sees them, out of the same viewer. */
export interface FilePreviewInspectionRequest {
  requestId: string;
  sessionId: string;
  filePath: string;
  revision: string;
  scope: PreviewScope;
  /** Only with the scope "page"; from 1. */
  page?: number;
}

export type PreviewScope = "overview" | "page" | "all";

/** What a page answers to that: pictures, or why there are none. */
export type FilePreviewInspectionResult = Pick<
  FilePreviewInspectionRequest,
  "requestId" | "sessionId" | "filePath" | "revision"
> &
  (
    | {
        slideCount: number;
        currentSlide?: number;
        scale?: number;
        images: (CapturedImage & { page: number })[];
        warnings?: string[];
        error?: undefined;
      }
    | { error: string }
  );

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
  scope: PreviewScope;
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
  code?: "page_out_of_range" | "render_budget_exceeded" | undefined;
  message: string;
}
