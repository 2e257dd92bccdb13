import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { DevToolsEvent } from "../../devtools";
import { createListeners } from "../../listeners";
import type { PageDownload, WebPage } from "../../web-pages";
import type { Browser } from "../browser-process";
import type { DevToolsPipe } from "../devtools-pipe";

/** From now on the browser asks nobody where its files go: all lie in this folder, under names that nobody can choose. */
export async function keepDownloadsIn(folder: string, { pipe }: Browser): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  await pipe.send("Browser.setDownloadBehavior", { behavior: "allowAndName", downloadPath: folder });
}

export interface PageDownloads extends Pick<WebPage, "onDownload"> {
  receive(event: DevToolsEvent): void;
  end(): void;
}

interface Running {
  progress(received: number, total: number): void;
  completed(path: string): void;
  failed(): void;
}

export function createPageDownloads(pipe: DevToolsPipe, folder: string): PageDownloads {
  const begun = createListeners<[PageDownload]>();
  const running = new Map<string, Running>();

  function begin(guid: string, address: string, suggestedName: string): void {
    const path = join(folder, guid);
    const progress = createListeners<[number, number]>();
    const file = new Promise<string>((resolve, reject) => {
      running.set(guid, { progress: progress.call, completed: resolve, failed: () => reject(new Error("下载中断")) });
    });
    file.catch(() => {});
    const discard = () => {
      if (running.has(guid)) pipe.tell("Browser.cancelDownload", { guid });
      void rm(path, { force: true });
    };
    const isWanted = begun.call({ address, suggestedName, onProgress: progress.add, file, discard }).length > 0;
    if (!isWanted) discard();
  }

  return {
    onDownload: begun.add,
    receive({ name, payload }) {
      if (name === "Page.downloadWillBegin") begin(payload.guid, payload.url, payload.suggestedFilename);
      if (name !== "Page.downloadProgress") return;
      const { guid, state, receivedBytes, totalBytes } = payload;
      const download = running.get(guid);
      if (!download) return;
      if (state === "inProgress") return download.progress(receivedBytes, totalBytes);
      running.delete(guid);
      if (state === "completed") download.completed(join(folder, guid));
      else download.failed();
    },
    end() {
      for (const [guid, download] of running) {
        pipe.tell("Browser.cancelDownload", { guid });
        download.failed();
      }
      running.clear();
    },
  };
}
