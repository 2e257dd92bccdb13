/** Files that pages give. Only the person says whether, and where to: a page that they do not look at gets no answer. */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { DesktopRuntime, DesktopWindow, PageDownload, PageMessages, Release, WebPage } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import { errorCode, personalFolders } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import { messageOf } from "@riziro/shared";
import type { BrowserDownloadStatus } from "@riziro/shared/messages";
import * as requests from "../requests";
import { downloadName } from "./download-name";
import { MOST_DOWNLOAD_BYTES, moveFile, saveStream, TooLargeError } from "./save-file";

type Status = Omit<BrowserDownloadStatus, "sessionId" | "tabId">;
type Outcome = Pick<Status, "status" | "path" | "reason">;

interface DownloadsPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "saveFile">;
  homeDir: string;
  /** Takes the road of the pages. */
  http: HttpClient;
  /** Throws when the page may not lead there. */
  checkLink(address: string, pageAddress: string): Promise<void>;
  openFile(path: string): Promise<unknown>;
  showInFolder(path: string): Promise<void>;
}

/** Tells that it goes on, and how far it is; 0 stands for what nobody knows. */
type Progress = (received?: number, total?: number) => void;

/** The tab of a page. */
export interface DownloadingTab {
  page: WebPage;
  address(): string;
  /** The tab was opened by a link that gives no page. The browser closes its page at once. */
  isOnlyForFile(): boolean;
  /** An agent works in it, and so cannot make the person save something. */
  isOperated(): boolean;
  /** The window in which the person has the page before them, while nobody else works in it and it asks nothing else. */
  windowInFront(): DesktopWindow | undefined;
  tell(status: Status): void;
  /** The page has offered a file, and nobody was there to take it. */
  declined(name: string): void;
}

const BLOCKED_NOTICE_MS = 4000;
/** A page that a link has just opened for its file takes a moment until it is in front. */
const PATIENCE_MS = 1500;
const PROGRESS_MS = 500;
/** The browser fetches them all meanwhile, and nobody may be there to answer. */
const MOST_WAITING = 10;
const LINK_TIME_LIMIT_MS = 60 * 60_000;
const hostOf = (address: string) => URL.parse(address)?.host ?? "";
const isWebAddress = (address: string) => /^https?:/.test(address);

export type Downloads = ReturnType<typeof createDownloads>;

export function createDownloads({ dialogs, homeDir, http, checkLink, ...ports }: DownloadsPorts) {
  const questions = createKeyedQueue();
  let waiting = 0;
  /** When the person has last said no in a window. */
  const refusals = new WeakMap<DesktopWindow, number>();
  const running = new Map<string, AbortController>();
  /** Where the person has saved what, by download. */
  const savedPaths = new Map<string, string>();

  async function downloadsFolder(): Promise<string> {
    const { Downloads: folder } = await personalFolders(homeDir);
    return stat(folder).then(
      (found) => (found.isDirectory() ? folder : homeDir),
      () => homeDir,
    );
  }

  /**
   * Where the person wants the file; null when they do not want it, and undefined when nobody could be asked. They have
   * seen where it comes from, whatever the page does meanwhile.
   */
  async function choosePath(tab: DownloadingTab, source: string, name: string): Promise<string | null | undefined> {
    const window = tab.windowInFront();
    if (!window) return undefined;
    if (waiting >= MOST_WAITING) {
      // One notice for all of them.
      tab.tell({ id: "too-many", status: "failed", reason: "too-many" });
      return undefined;
    }
    const since = performance.now();
    waiting++;
    return questions
      .run(window.id, async () => {
        // One no answers all that waited with it, and whoever has gone on looks at something else.
        if ((refusals.get(window) ?? -Infinity) >= since || tab.windowInFront() !== window) return undefined;
        const path = await dialogs.saveFile({
          window,
          title: `链接另存为（下载来源：${source}）`,
          suggestedPath: join(await downloadsFolder(), name),
        });
        if (!path) refusals.set(window, performance.now());
        return path ?? null;
      })
      .finally(() => waiting--);
  }

  /** Answers what came of it, when somebody was asked. */
  async function save(
    tab: DownloadingTab,
    file: { address: string; name: string },
    transfer: (path: string, goesOn: Progress, stopped: AbortSignal) => Promise<Outcome>,
  ): Promise<Outcome | undefined> {
    const id = crypto.randomUUID();
    const source = hostOf(file.address.replace(/^blob:/, "")) || hostOf(tab.address());
    const path = await choosePath(tab, source, file.name);
    if (path === undefined) return undefined;
    const stop = new AbortController();
    running.set(id, stop);
    let toldAt = -Infinity;
    let next: NodeJS.Timeout | undefined;
    const goesOn: Progress = (received = 0, total = 0) => {
      if (!running.has(id)) return;
      clearTimeout(next);
      const tell = () => {
        toldAt = performance.now();
        tab.tell({ id, status: "started", received, total });
      };
      const wait = toldAt + PROGRESS_MS - performance.now();
      if (wait <= 0) return tell();
      // Where nothing more comes for long, the last count that was told must be the true one too.
      next = setTimeout(tell, wait);
    };
    const outcome = path ? await transfer(path, goesOn, stop.signal) : cancelled;
    clearTimeout(next);
    running.delete(id);
    if (outcome.path) savedPaths.set(id, outcome.path);
    tab.tell({ id, ...outcome });
    return outcome;
  }

  async function take(tab: DownloadingTab, download: PageDownload, name: string): Promise<Outcome | undefined> {
    const endClosed = tab.isOnlyForFile() ? () => {} : tab.page.onClosed(download.discard);
    let tellProgress: Progress = () => {};
    // The browser fetches it while the person still chooses a place.
    const tooLarge = new Promise<never>((_, reject) => {
      download.onProgress((received, total) => {
        if (Math.max(received, total) <= MOST_DOWNLOAD_BYTES) return tellProgress(received, total);
        reject(new TooLargeError());
        download.discard();
      });
    });
    tooLarge.catch(() => {});
    try {
      return await save(tab, { address: download.address, name }, async (path, goesOn, stopped) => {
        goesOn();
        tellProgress = goesOn;
        let reason: Status["reason"] = "request";
        try {
          const file = await Promise.race([download.file, tooLarge, rejectedBy(stopped)]);
          reason = "save";
          await moveFile(file, path);
          return { status: "saved", path };
        } catch (error) {
          if (tab.page.isClosed || stopped.aborted) return cancelled;
          return failedWith(error, errorCode(error) === "ENOSPC" ? "save" : reason);
        }
      });
    } finally {
      endClosed();
      download.discard();
    }
  }

  return {
    registerHandlers(messages: PageMessages): void {
      messages.handle("agent:use-browser-download", async (_, sent) => {
        const { id, action } = requests.read(requests.downloadUse, sent);
        if (action === "cancel") return running.get(id)?.abort();
        const path = savedPaths.get(id);
        if (!path || !(await stat(path).catch(() => undefined))) throw new Error("文件已不在保存的位置");
        await (action === "open" ? ports.openFile(path) : ports.showInFolder(path));
      });
    },

    follow(tab: DownloadingTab): Release {
      let lastNotice = -Infinity;
      let refusedAt = -Infinity;

      async function judge(download: PageDownload): Promise<void> {
        const { address, suggestedName } = download;
        const name = downloadName(address, suggestedName);
        if (!(await comesToFront(tab))) {
          download.discard();
          return tab.declined(name);
        }
        // Whoever has said no is asked again when they have done something in the page.
        if (tab.page.usedAt < refusedAt) return download.discard();
        if (isWebAddress(address) || (isWebAddress(tab.address()) && /^(blob|data):/.test(address))) {
          const outcome = await take(tab, download, name);
          if (!outcome) return tab.declined(name);
          if (outcome === cancelled) refusedAt = performance.now();
          return;
        }
        download.discard();
        if (performance.now() - lastNotice < BLOCKED_NOTICE_MS) return;
        lastNotice = performance.now();
        console.warn("[受管浏览器] 已阻止下载：链接不可直接获取");
        tab.tell({ id: crypto.randomUUID(), status: "blocked" });
      }
      return tab.page.onDownload((download) => {
        judge(download).catch((error: unknown) => console.error("[受管浏览器] 下载失败:", error));
      });
    },

    /** What a link of the page leads to, whether the browser would show it or not. */
    async saveLink(tab: DownloadingTab, link: string): Promise<void> {
      const pageAddress = tab.address();
      if (!isWebAddress(link) || !isWebAddress(pageAddress)) return;
      await save(tab, { address: link, name: downloadName(link) }, async (path, goesOn, stopped) => {
        const limit = AbortSignal.timeout(LINK_TIME_LIMIT_MS);
        const closed = new AbortController();
        const endClosed = tab.page.onClosed(() => closed.abort());
        const signal = AbortSignal.any([limit, closed.signal, stopped]);
        let reason: Status["reason"] = "policy";
        try {
          await checkLink(link, pageAddress);
          goesOn();
          reason = "request";
          const headers = await headersFor(tab.page, link, pageAddress);
          const answer = await http.send({ url: link, headers, signal });
          // Where a redirect leads nobody has seen.
          if (answer.status < 200 || answer.status > 299 || answer.status === 206) throw new Error(`${answer.status}`);
          const total = Number(answer.headers["content-length"]) || 0;
          if (total > MOST_DOWNLOAD_BYTES) throw new TooLargeError();
          reason = "save";
          await saveStream(path, answer.body, signal, (received) => goesOn(received, total));
          return { status: "saved", path };
        } catch (error) {
          if (closed.signal.aborted || stopped.aborted) return cancelled;
          return limit.aborted ? { status: "failed", reason: "timeout" } : failedWith(error, reason);
        } finally {
          endClosed();
          closed.abort();
        }
      });
    },
  };
}

async function comesToFront(tab: DownloadingTab): Promise<boolean> {
  const end = performance.now() + PATIENCE_MS;
  while (!tab.isOperated() && performance.now() < end) {
    if (tab.windowInFront()) return true;
    await pause(50);
  }
  return false;
}

function rejectedBy(signal: AbortSignal): Promise<never> {
  const rejected = new Promise<never>((_, reject) => {
    signal.addEventListener("abort", () => reject(new Error("已取消下载")));
  });
  rejected.catch(() => {});
  return rejected;
}

const cancelled: Outcome = { status: "cancelled" };

function failedWith(error: unknown, reason: Status["reason"]): Outcome {
  console.warn("[受管浏览器] 文件没有保存:", messageOf(error));
  return { status: "failed", reason: error instanceof TooLargeError ? "too-large" : reason };
}

/** As the browser itself would ask; the person's logins go to no other site. */
async function headersFor({ devtools }: WebPage, link: string, pageAddress: string): Promise<Record<string, string>> {
  const { origin } = new URL(pageAddress);
  const { userAgent } = await devtools.send("Browser.getVersion");
  const agent = { "user-agent": userAgent.replace("Headless", "") };
  if (new URL(link).origin !== origin) return { ...agent, referer: `${origin}/` };
  const { cookies } = await devtools.send("Network.getCookies", { urls: [link] });
  const cookie = cookies.map(({ name, value }) => `${name}=${value}`).join("; ");
  return { ...agent, referer: pageAddress, ...(cookie && { cookie }) };
}
