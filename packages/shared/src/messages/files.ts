import { request } from "./row";

export const fileMessages = {
  "shell:open-external": request<[url: string]>().as("openExternal"),
  "shell:system-open-file": request<[filePath: string, appName?: string, access?: unknown]>().as("systemOpenFile"),
  "shell:show-item-in-folder": request<[filePath: string, candidateBasePaths?: string[]]>().as("showItemInFolder"),
  "shell:scan-editors": request().as("scanEditors"),
  "shell:get-default-app-for-file": request<[filePath: string, access?: unknown]>().as("getDefaultAppForFile"),

  "file:resolve-path": request<[filePath: string, access?: unknown]>().as("resolveFilePath"),
  "file:describe-path": request<[filePath: string, access?: unknown]>().as("describePath"),
  "file:resolve-and-read": request<[filePath: string, access?: unknown]>().as("resolveAndReadFile"),
  "file:read-binary-base64": request<[filePath: string, access?: unknown, maxSize?: number]>().as("readBinaryBase64"),
  "file:write-text": request<[filePath: string, content: string, access?: unknown]>().as("writeTextFile"),
  "file:search-candidate": request<[request: unknown]>().as("searchFileCandidate"),
  "file:cancel-search": request<[requestId: string]>().as("cancelFileSearch"),
  "file:resolve-html-preview-path": request<[filePath: string, access?: unknown]>().as("resolveHtmlPreviewPath"),
  "file:prepare-pdf-preview": request<[filePath: string, access?: unknown]>().as("preparePdfPreview"),
  "file:register-preview-path": request<[filePath: string]>().as("registerPreviewPath"),
  "file:docx-to-html": request<[filePath: string, access?: unknown]>().as("docxToHtml"),
  "file:office-to-html": request<[filePath: string, access?: unknown]>().as("officeToHtml"),
};
