/*
 * Answers three messages from pages: spreadsheets and presentations as HTML with their text, Word
 * files as HTML, and any file as a base64 data URL. Each request first goes through `located`,
 * which settles whether the file may be read and is small enough. A page gets null for refusals
 * and failures alike.
 */
import { readFile, stat } from "node:fs/promises";
import { basename, extname } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { fileStamp } from "@riziro/session-store/files";
import { AGENT_PREVIEW_LIMITS } from "@riziro/shared/limits";
import { lookup } from "mime-types";
import type { PreviewsPorts } from "..";

/**
 * Other extensions, ".docx" among them, get null from `file:office-to-html`.
 */
const kinds: Record<string, "spreadsheet" | "presentation"> = { ".xlsx": "spreadsheet", ".pptx": "presentation" };

/** Office files as light HTML, and any file in one piece: for whoever cannot show the file itself. */
export function registerOfficePreviewHandlers(
  messages: PageMessages,
  { files, documents }: Pick<PreviewsPorts, "files" | "documents">,
): void {
  // Gives the real path of a regular file within the limit, otherwise undefined. A caller can
  // lower the limit but not raise it: with 10 wanted, a file of 11 bytes is refused. Folders and
  // files that can't be examined are refused as well.
  async function located(path: unknown, access: unknown, wanted = Infinity): Promise<string | undefined> {
    const limit = Math.min(wanted, AGENT_PREVIEW_LIMITS.maxFileBytes);
    const real = await files.locate(path, access);
    const found = real && (await stat(real).catch(() => undefined));
    return found && found.isFile() && found.size <= limit ? real : undefined;
  }

  messages.handle("file:office-to-html", async (_, path, access) => {
    const resolvedPath = await located(path, access);
    const kind = resolvedPath && kinds[extname(resolvedPath).toLowerCase()];
    if (!kind) return null;
    try {
      const { html, text, failure } = await documents.preview(resolvedPath, basename(path));
      // A failure can come along with a usable answer, so it is logged and the page still gets the
      // HTML and text.
      if (failure) console.warn("[file-preview] convertOfficeToHtml structured preview failed:", failure);
      return { resolvedPath, kind, html, text };
    } catch (error) {
      console.warn("[file-preview] convertOfficeToHtml text fallback failed:", error);
      return null;
    }
  });

  messages.handle("file:docx-to-html", async (_, path, access) => {
    const resolvedPath = await located(path, access);
    if (!resolvedPath) return null;
    try {
      return { html: (await documents.preview(resolvedPath)).html };
    } catch (error) {
      console.warn("[file-preview] convertDocxToHtml failed:", error);
      return null;
    }
  });

  messages.handle("file:read-binary-base64", async (_, path, access, maxSize) => {
    const resolvedPath = await located(path, access, maxSize);
    if (!resolvedPath) return null;
    // Stamped before the bytes are read. If the file is written in between, new bytes carry an old
    // stamp, and a later comparison shows a difference; the other order could hide the change.
    const version = fileStamp(resolvedPath) ?? "";
    const type = lookup(resolvedPath) || "application/octet-stream";
    const bytes = await readFile(resolvedPath).catch(() => undefined);
    return bytes ? { resolvedPath, dataUrl: `data:${type};base64,${bytes.toString("base64")}`, version } : null;
  });
}
