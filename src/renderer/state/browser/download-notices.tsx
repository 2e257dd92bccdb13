import type { BrowserDownloadStatus } from "@riziro/shared/messages";
import { toast } from "sonner";

const reasons = {
  "too-large": "文件超过了可以下载的大小。",
  save: "文件没能写入磁盘，请检查剩余空间和保存位置。",
  policy: "这个地址不允许下载。",
  timeout: "等待太久，网站没有把文件传完。",
  request: "网站没有给出文件，请稍后重试。",
};

/** One notice for each download, which changes as that goes on. */
export function showDownload({ id: download, status, path = "", reason = "request" }: BrowserDownloadStatus): void {
  // The same id for every status makes sonner update the one notice instead of stacking new ones.
  const id = `browser-download-${download}`;
  switch (status) {
    case "blocked":
      return void toast.warning("已阻止网页直接下载", {
        id,
        description: "后台或 Agent 操作的页面不允许直接下载；非普通网页链接也无法直接下载。",
      });
    case "started":
      // An explicit undefined clears a description left from an earlier status; leaving the key
      // out would keep it.
      return void toast.loading("正在下载文件…", { id, description: undefined });
    case "saved":
      return void toast.success("下载完成", {
        id,
        duration: 12_000,
        description: (
          <span className="wrap-anywhere">
            已保存到：<bdi dir="ltr">{withVisibleControls(path)}</bdi>
          </span>
        ),
      });
    case "cancelled":
      return void toast("已取消下载", { id });
    case "failed":
      return void toast.error("下载失败", { id, description: reasons[reason] });
  }
}

/** A name must not be able to turn the letters of its path around. */
export const withVisibleControls = (path: string): string =>
  path.replace(
    // eslint-disable-next-line no-control-regex
    /[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
