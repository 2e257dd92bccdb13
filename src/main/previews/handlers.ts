/** What pages ask for to show a file. A refusal is an answer, and only the log says why. */
import { dirname } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import type { PreviewsPorts } from ".";
import { preparePdfPage } from "./documents/pdf-page";
import type { FileGrants } from "./grants";

export function registerPreviewHandlers(messages: PageMessages, { files }: PreviewsPorts, grants: FileGrants): void {
  // Logs the refusal under the name of the message and passes the empty answer on, so each handler
  // has to turn it into null itself.
  async function located(message: string, path: unknown, access: unknown): Promise<string | undefined> {
    const real = await files.locate(path, access);
    if (!real) console.warn(`[IPC] ${message} 拒绝系统/凭据敏感路径:`, path);
    return real;
  }

  messages.handle("file:resolve-path", async (_, path, access) => {
    const resolvedPath = await located("file:resolve-path", path, access);
    // A path that was located can still fail to be granted. That also ends in null, but without a
    // line in the log.
    const url = resolvedPath && (await grants.grantFile(resolvedPath).catch(() => undefined));
    return url ? { url, resolvedPath } : null;
  });

  messages.handle("file:resolve-html-preview-path", async (_, path, access) => {
    const real = await located("file:resolve-html-preview-path", path, access);
    if (!real) return null;
    try {
      const folder = dirname(real);
      // The whole folder is granted, so that the page can load the files beside it. If either the
      // grant or the edition fails, the page gets neither.
      return { url: await grants.grantFileWithFolder(real, folder), edition: await grants.editionOf(folder) };
    } catch (error) {
      console.warn("[IPC] file:resolve-html-preview-path 无法注册预览目录，跳过:", real, error);
      return null;
    }
  });

  messages.handle("file:prepare-pdf-preview", async (_, path, access) => {
    const real = await located("file:prepare-pdf-preview", path, access);
    // No try is needed around this: `preparePdfPage` logs its own failures and gives undefined.
    const tmpHtmlUrl = real && (await preparePdfPage(grants, real));
    return tmpHtmlUrl ? { tmpHtmlUrl } : null;
  });

  messages.handle("file:register-preview-path", async (_, path) => {
    // The page can't state an access here, so the path is located without one. The answer is the
    // bare address, not an object as in the other handlers.
    const real = await located("file:register-preview-path", path, undefined);
    return real ? grants.grantFile(real).catch(() => null) : null;
  });
}
