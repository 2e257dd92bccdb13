/** What pages ask for to show a file. A refusal is an answer, and only the log says why. */
import { readFile, stat } from "node:fs/promises";
import type { PageMessages } from "@riziro/desktop";
import { MAX_ATTACHMENT_SIZE } from "@riziro/shared/limits";
import type { PreviewsPorts } from ".";
import type { FileGrants } from "./grants";

export function registerPreviewHandlers(messages: PageMessages, { files }: PreviewsPorts, grants: FileGrants): void {
  // Resolves a page's path through `files.locate`. A refused path is logged with the channel name
  // and comes back as a falsy value, which both callers turn into null for the page.
  async function located(message: string, path: unknown, access: unknown): Promise<string | undefined> {
    const real = await files.locate(path, access);
    if (!real) console.warn(`[IPC] ${message} 拒绝系统/凭据敏感路径:`, path);
    return real;
  }

  messages.handle("file:resolve-path", async (_, path, access) => {
    const resolvedPath = await located("file:resolve-path", path, access);
    // A grant that fails ends like a refusal: the rejection becomes undefined, so the page gets
    // null and no exception.
    const url = resolvedPath && (await grants.grantFile(resolvedPath).catch(() => undefined));
    return url ? { url, resolvedPath } : null;
  });

  messages.handle("file:resolve-html-preview-path", async (_, path, access) => {
    const real = await located("file:resolve-html-preview-path", path, access);
    if (!real) return null;
    try {
      // Being located and being in reach are separate questions. A path that `locate` accepts but
      // `pathInReach` denies is still granted, as a guest site.
      return await grants.grantSite(real, { isGuest: !(await files.pathInReach(real, access)) });
    } catch (error) {
      console.warn("[IPC] file:resolve-html-preview-path 无法注册预览目录，跳过:", real, error);
      return null;
    }
  });

  messages.handle("file:read-binary-base64", async (_, path, access, wanted = Infinity) => {
    const resolvedPath = await files.locate(path, access);
    const found = resolvedPath && (await stat(resolvedPath).catch(() => undefined));
    // The size is checked before the file is read into memory. `wanted` can lower the cap but not
    // raise it: left out, it is Infinity and `MAX_ATTACHMENT_SIZE` decides.
    if (!found || !found.isFile() || found.size > Math.min(wanted, MAX_ATTACHMENT_SIZE)) return null;
    const { default: types } = await import("mime-types");
    const type = types.lookup(resolvedPath) || "application/octet-stream";
    const bytes = await readFile(resolvedPath).catch(() => undefined);
    // An empty file still gets an answer, because an empty Buffer is truthy; null here means that
    // the read failed.
    return bytes ? { resolvedPath, dataUrl: `data:${type};base64,${bytes.toString("base64")}` } : null;
  });
}
