import { rm, statfs } from "node:fs/promises";
import { join } from "node:path";
import { removePatiently } from "../../files";
import { createListeners } from "../../listeners";
import type { PageDownload } from "../../runtime/web-pages";
import type { Browser } from "../browser/browser-process";

export interface BrowserDownloads {
  /**
   * Takes what a page has begun to load. It goes on without the page: one that was opened for a file alone closes at
   * once.
   */
  take(begun: { guid: string; url: string; suggestedFilename: string }): PageDownload;
}

interface Running {
  progress(received: number, total: number): void;
  completed(): void;
  failed(size: number): void;
}

/**
 * With less room than this beside the file the disk was full: the browser removes what it has got before it tells that
 * it gives up.
 */
const NEARLY_FULL_BYTES = 16 * 1024 * 1024;

/** The browser asks nobody where its files go: all lie in this folder, under names that nobody can choose. */
export async function createBrowserDownloads({ pipe, ended }: Browser, folder: string): Promise<BrowserDownloads> {
  const running = new Map<string, Running>();
  pipe.onEvent(({ name, payload }) => {
    if (name !== "Browser.downloadProgress") return;
    const { guid, state, receivedBytes, totalBytes } = payload;
    const download = running.get(guid);
    if (state === "inProgress") return download?.progress(receivedBytes, totalBytes);
    running.delete(guid);
    if (state === "completed") download?.completed();
    else download?.failed(Math.max(receivedBytes, totalBytes));
  });
  void ended.then(() => running.forEach(({ failed }) => failed(0)));
  await removePatiently(folder);
  await pipe.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folder,
    eventsEnabled: true,
  });

  /** The browser does not say. */
  async function whyFailed(size: number): Promise<Error> {
    const { bavail, bsize } = await statfs(folder);
    if (bavail * bsize > size + NEARLY_FULL_BYTES) return new Error("下载中断");
    return Object.assign(new Error("磁盘空间不足"), { code: "ENOSPC" });
  }

  return {
    take({ guid, url, suggestedFilename }) {
      const path = join(folder, guid);
      const progress = createListeners<[number, number]>();
      const file = new Promise<string>((resolve, reject) => {
        running.set(guid, {
          progress: progress.call,
          completed: () => resolve(path),
          failed: (size) => void whyFailed(size).then(reject, reject),
        });
      });
      file.catch(() => {});
      return {
        address: url,
        suggestedName: suggestedFilename,
        onProgress: progress.add,
        file,
        discard() {
          if (running.has(guid)) pipe.tell("Browser.cancelDownload", { guid });
          void rm(path, { force: true });
        },
      };
    },
  };
}
