/*
 * Decides where a download is told: in `shownDownloadsAtom` while the front page of its session is
 * in view, otherwise in a toast. Each status from the host passes through `tellOfDownload`, which
 * moves the download between the two places, so it is never left in both. `wordsOfDownload` turns
 * a status into title, detail and possible actions, and `actOnDownload` sends a chosen action back
 * to the host.
 */
import { sizeText } from "@riziro/shared";
import type { BrowserDownloadStatus, BrowserDownloadUse } from "@riziro/shared/messages";
import { atom } from "jotai";
import { legiblePath } from "../../lib/display-path";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { browserTabIdFor } from "../tabs/tab-record";
import { shownTabIdsAtom } from "../tabs/work-surfaces";
import { browserSessionStatesAtom } from "./browser-states";

/** Files from pages that the person sees. The browser tells of them itself, where nothing is covered. */
export const shownDownloadsAtom = atom<readonly BrowserDownloadStatus[]>([]);

/** So long a notice says where a saved file lies. */
const SAVED_NOTICE_MS = 12_000;

/** There is one notice for each download, which changes as that goes on. */
export function tellOfDownload(store: Store, download: BrowserDownloadStatus): void {
  const { id, sessionId } = download;
  const front = store.get(browserSessionStatesAtom).get(sessionId)?.activeTabId;
  // What counts is the session's front page, whichever page the file came from. A session without
  // a known state or front page is not seen.
  const isSeen = front != null && store.get(shownTabIdsAtom).includes(browserTabIdFor(sessionId, front));
  // The earlier entry of this download goes first, so the list holds it at most once, with the
  // newest status last.
  const others = store.get(shownDownloadsAtom).filter((each) => each.id !== id);
  store.set(shownDownloadsAtom, isSeen ? [...others, download] : others);
  const notice = `browser-download-${id}`;
  // The page may have come into view since the last status, so a notice from before is taken down.
  if (isSeen) return void toast.dismiss(notice);

  const { tone, title, detail, path, uses = [] } = wordsOfDownload(download);
  // A running download has one use, which leaves `second` undefined; a saved one fills both
  // buttons; the other states have none.
  const [first, second] = uses.map(({ label, action }) => ({ label, onClick: () => actOnDownload({ id, action }) }));
  toast[tone](title, {
    id: notice,
    // Without them the notice would keep those of its state before.
    action: first,
    cancel: second,
    description: detail && (
      <span className="wrap-anywhere">
        {detail}
        {path && <bdi dir="ltr">{path}</bdi>}
      </span>
    ),
    ...(path && { duration: SAVED_NOTICE_MS }),
  });
}

interface DownloadWords {
  /**
   * Each value is the name of a toast method, since `toast[tone]` is called with it.
   */
  tone: "loading" | "success" | "warning" | "error" | "message";
  title: string;
  detail?: string;
  /** Follows the detail. */
  path?: string;
  /**
   * At most two can be shown, as the notice has one action and one cancel button.
   */
  uses?: readonly { label: string; action: BrowserDownloadUse["action"] }[];
}

export function actOnDownload(use: BrowserDownloadUse): void {
  // Nobody awaits this, so a failure is logged and told here.
  desktopAPI.useBrowserDownload(use).catch((error: unknown) => {
    console.error("[操作] 处理下载失败:", error);
    toast.error(use.action === "cancel" ? "没能取消下载" : "没能打开文件", { description: failureText(error) });
  });
}

const toStop = [{ label: "取消", action: "cancel" }] as const;
const toFind = [
  { label: "打开", action: "open" },
  { label: "在文件夹中显示", action: "show" },
] as const;

/**
 * Received 2048 of 8192 gives both sizes with a slash between them. A total of 0 gives the
 * received size alone, and nothing received gives no detail at all.
 */
const progressText = (received: number, total: number) =>
  received > 0 ? sizeText(received) + (total > 0 ? ` / ${sizeText(total)}` : "") : undefined;

export function wordsOfDownload(download: BrowserDownloadStatus): DownloadWords {
  // A failure without a reason is worded as "request", and missing byte counts are taken as 0.
  const { status, path = "", reason = "request", received = 0, total = 0 } = download;
  switch (status) {
    case "blocked":
      return {
        tone: "warning",
        title: "已阻止网页直接下载",
        detail: "后台或 Agent 操作的页面不允许直接下载；非普通网页链接也无法直接下载。",
      };
    case "started":
      return { tone: "loading", title: "正在下载文件…", detail: progressText(received, total), uses: toStop };
    case "saved":
      return {
        tone: "success",
        title: "下载完成",
        detail: "已保存到：",
        path: legiblePath(path),
        uses: toFind,
      };
    case "cancelled":
      return { tone: "message", title: "已取消下载" };
    case "failed":
      return { tone: "error", title: "下载失败", detail: reasons[reason] };
  }
}

/**
 * The keys must cover the reasons that the host can give; one without a sentence here would leave
 * the notice without detail.
 */
const reasons = {
  "too-large": "文件超过了可以下载的大小。",
  "too-many": "一次要保存的文件太多，后面的没有下载。请先处理前面的，再点一次后面的。",
  save: "文件没能写入磁盘，请检查剩余空间和保存位置。",
  policy: "这个地址不允许下载。",
  timeout: "等待太久，网站没有把文件传完。",
  request: "网站没有给出文件，请稍后重试。",
};
