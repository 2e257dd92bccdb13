import { request } from "./row";
import type {
  FileAccess,
  FileCandidateRequest,
  FileCandidateResult,
  PathDescription,
  SystemApplication,
  TextFile,
} from "./types/file";

/** Files that a page opens or previews, found by whatever path a text gives. */
export const fileMessages = {
  "shell:open-external": request<[url: string], void>().as("openExternal"),
  /** What would run when it is opened is only shown in its folder. */
  "shell:system-open-file": request<[filePath: string, appName?: string, access?: FileAccess], "opened" | "revealed">()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("systemOpenFile"),
  /** Where the person wants it. False when they have chosen no place. */
  "file:save-copy": request<[filePath: string, access?: FileAccess], boolean>()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("saveFileCopy"),
  "shell:show-item-in-folder": request<[filePath: string, candidateBasePaths?: string[]], void>().as(
    "showItemInFolder",
  ),
  "shell:scan-editors": request<[], SystemApplication[]>().as("scanEditors"),
  "shell:get-default-app-for-file": request<[filePath: string, access?: FileAccess], SystemApplication | null>()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("getDefaultAppForFile"),

  "file:resolve-path": request<[filePath: string, access?: FileAccess], { url: string; resolvedPath: string } | null>()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("resolveFilePath"),
  "file:describe-path": request<[filePath: string, access?: FileAccess], PathDescription>()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("describePath"),
  "file:resolve-and-read": request<[filePath: string, access?: FileAccess], TextFile | null>()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("resolveAndReadFile"),
  /** For a desktop that needs a file of a Core. */
  "file:read-binary-base64": request<
    [filePath: string, access?: FileAccess, maxSize?: number],
    { resolvedPath: string; dataUrl: string } | null
  >().servedByCore("session", undefined, { byName: true }),
  /** `basedOn` is the text that was changed. Over another one nothing is written: the error's code is "TEXT_CHANGED". */
  "file:write-text": request<[filePath: string, content: string, access?: FileAccess, basedOn?: string], boolean>()
    .servedByCore("session", undefined, { byName: true })
    .as("writeTextFile"),
  "file:search-candidate": request<[request: FileCandidateRequest], FileCandidateResult>()
    .servedByCore("session", undefined, { byName: true })
    .as("searchFileCandidate"),
  "file:cancel-search": request<[requestId: string], void>().as("cancelFileSearch"),
  /** The edition is another one whenever something has changed that the page had loaded: itself, a style, a script. */
  "file:resolve-html-preview-path": request<
    [filePath: string, access?: FileAccess],
    { url: string; edition: number } | null
  >()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("resolveHtmlPreviewPath"),
};
