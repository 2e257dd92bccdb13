/*
 * Downloads an installer through the desktop API, shows how far it is and opens the file once it
 * has arrived. The state of a download lives in a shared atom under a key for program and
 * architecture, so it does not depend on this component staying mounted. `start` writes the
 * beginning and the end, pushed progress fills in the numbers between, and the status selects the
 * view.
 */
import { sizeText } from "@riziro/shared";
import { useAtom, useAtomValue } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { installerDownloadsAtom, installerManifestAtom, type InstallerDownload } from "../../state/environment";
import { Button } from "../../ui/button";
import { Progress } from "../../ui/progress";

interface InstallerDownloadButtonProps {
  installerId: string;
  toolName: string;
  labelPrefix?: string;
  fallbackUrl: string;
}

/** Fetches a program's official installer and opens it. */
export function InstallerDownloadButton({
  installerId,
  toolName,
  labelPrefix = "一键下载",
  fallbackUrl,
}: InstallerDownloadButtonProps) {
  const { platform, arch: reported } = desktopAPI.getPlatformInfo();
  // Whatever is not "arm64" counts as "x64", so a machine reporting "ia32" asks for the x64
  // installer.
  const arch = reported === "arm64" ? "arm64" : "x64";
  // The same form, such as "nodejs:arm64", is compared with the key of pushed progress and passed
  // on to cancel a download, so the three must stay alike.
  const key = `${installerId}:${arch}`;
  const manifest = useAtomValue(installerManifestAtom);
  const [downloads, setDownloads] = useAtom(installerDownloadsAtom);
  const download = downloads[key];

  useEffect(() => {
    // Progress of other downloads arrives here as well, hence the comparison of keys. The returned
    // value serves as the effect's cleanup.
    return desktopAPI.onInstallerProgress(({ key: pushed, ...progress }) => {
      if (pushed !== key) return;
      // The page would wait for ever for a download that it has not begun, or has ended.
      setDownloads((all) =>
        all[key]?.status === "downloading" ? { ...all, [key]: { ...all[key], ...progress } } : all,
      );
    });
  }, [key, setDownloads]);

  // Until the manifest is there, the installer counts as offered.
  const isOffered =
    !manifest ||
    manifest.installers.some((entry) => entry.id === installerId && entry.platform === platform && entry.arch === arch);

  async function start() {
    // Later spreads win: the defaults only fill an entry that does not exist yet, and `change`
    // overrides what was stored.
    const change = (change: Partial<InstallerDownload>) =>
      setDownloads((all) => ({
        ...all,
        [key]: { downloaded: 0, total: 0, speed: 0, status: "downloading", ...all[key], ...change },
      }));
    // The zeros are spelled out because a retry would otherwise keep the numbers of the failed
    // attempt.
    change({ status: "downloading", downloaded: 0, total: 0, speed: 0 });
    try {
      const { filePath } = await desktopAPI.downloadInstaller({ id: installerId, arch, platform });
      change({ status: "done", filePath });
      // A launch that fails has its own catch, so the finished download stays "done" and can be
      // opened again from there.
      await desktopAPI.launchInstaller(filePath).catch((error) => console.error("[Installer] launch failed:", error));
    } catch (error) {
      // Cancelling ends the awaited download with the text "cancelled"; that status falls to the
      // default view, which offers the start button again.
      const message = failureText(error);
      change({ status: message === "cancelled" ? "cancelled" : "failed", error: message });
    }
  }

  const openMakersPage = () => void desktopAPI.openExternal(fallbackUrl);
  // Nobody offers an installer for this machine that we could check, so the person gets it from its makers.
  if (!isOffered) return <Button onClick={openMakersPage}>下载 {toolName}</Button>;
  const makersPage = (
    <Button size="small" kind="quiet" onClick={openMakersPage}>
      从官网下载
    </Button>
  );
  switch (download?.status) {
    case "downloading": {
      const { downloaded, total, speed } = download;
      // An unknown total gives 0 instead of a division by zero, and the cap holds if more arrives
      // than announced. With 30 of 120 bytes this is 25, and the bar gets 0.25.
      const percent = downloaded && total ? Math.min(100, Math.round((downloaded / total) * 100)) : 0;
      return (
        <div className="flex w-full flex-col items-start gap-2 text-caption text-muted-foreground tabular-nums">
          <p>
            下载中 {percent}%（{sizeText(downloaded, "exact")} / {sizeText(total, "exact")}） {sizeText(speed, "exact")}
            /s
          </p>
          <Progress label={`下载 ${toolName}`} value={percent / 100} />
          <Button size="small" onClick={() => void desktopAPI.cancelInstallerDownload(key)}>
            取消下载
          </Button>
        </div>
      );
    }
    case "done":
      return (
        <div className="flex w-full flex-col items-start gap-2 text-caption text-muted-foreground">
          <p>已下载完成，请在安装器中完成安装，然后点「重新检测」刷新状态。</p>
          <Button size="small" onClick={() => void desktopAPI.launchInstaller(download.filePath!).catch(() => {})}>
            再次打开安装程序
          </Button>
        </div>
      );
    case "failed":
      return (
        <div className="flex w-full flex-col items-start gap-2 text-caption">
          <p className="wrap-anywhere text-danger">下载失败：{download.error}</p>
          <div className="flex gap-2">
            <Button size="small" onClick={() => void start()}>
              重试下载
            </Button>
            {makersPage}
          </div>
        </div>
      );
    default:
      return (
        <div className="flex flex-wrap items-center gap-2">
          <Button onClick={() => void start()}>
            {labelPrefix} {toolName}
          </Button>
          {makersPage}
        </div>
      );
  }
}
