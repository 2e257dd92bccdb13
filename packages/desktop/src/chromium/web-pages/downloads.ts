import { rm } from "node:fs/promises";
import { join } from "node:path";
import { createListeners } from "../../listeners";
import type { PageDownload } from "../../web-pages";
import type { Browser } from "../browser-process";

export interface BrowserDownloads {
  /** What a page has begun. It goes on without the page: one that was opened for a file alone closes at once. */
  take(begun: { guid: string; url: string; suggestedFilename: string }): PageDownload;
}

interface Running {
  progress(received: number, total: number): void;
  completed(): void;
  failed(): void;
}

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
    else download?.failed();
  });
  void ended.then(() => running.forEach(({ failed }) => failed()));
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  await pipe.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folder,
    eventsEnabled: true,
  });

  return {
    take({ guid, url, suggestedFilename }) {
      const path = join(folder, guid);
      const progress = createListeners<[number, number]>();
      const file = new Promise<string>((resolve, reject) => {
        running.set(guid, {
          progress: progress.call,
          completed: () => resolve(path),
          failed: () => reject(new Error("下载中断")),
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
