/*
 * Shows the news of an update in a dialog. followUpdates writes the host's status into an atom;
 * afterStatus works out the dialog's next state from it, and afterClosing does so when the person
 * closes the dialog. Only opening waits for a quiet moment, while changes to an open dialog apply
 * at once. Title, notes and buttons come from the news kept in that state, not from the latest
 * status, so they stay when the host moves on.
 */
import { sizeText } from "@riziro/shared";
import type { UpdateStatus } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { whenHandsRest } from "../../lib/hands";
import { useAction } from "../../lib/use-action";
import { version as runningVersion } from "../../lib/version";
import { builtinNotesOf, followUpdates, updateStatusAtom } from "../../state/updates";
import { Markdown } from "../../timeline/markdown/lazy-markdown";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { Progress } from "../../ui/progress";
import { afterClosing, afterStatus, type DialogState, type UpdateNews } from "./when-to-open";

/** Who writes is not interrupted: the next key would press a button. */
const QUIET_MS = 3_000;
/** When the buttons change, a click that was meant for the former one does nothing. */
const SETTLING_MS = 800;

/** Tells of a new version by itself, and restarts into it. */
export function UpdateDialog() {
  const [status, setStatus] = useAtom(updateStatusAtom);
  const [dialog, setDialog] = useState<DialogState>({ isOpen: false });
  const { isOpen, news } = dialog;
  const isSettled = useSettled(news?.status);
  const notes = useNotes(news);
  const install = useAction("没能重启", desktopAPI.updater.quitAndInstall);

  useEffect(() => followUpdates(setStatus), [setStatus]);
  // Worked out while rendering, so an open dialog never paints outdated news. This does not loop,
  // because afterStatus returns the very same object when there is nothing to change.
  const next = afterStatus(dialog, status);
  // A step that would open a closed dialog is held back here and left to the effect below.
  if (next !== dialog && (isOpen || !next.isOpen)) setDialog(next);
  const wantsToOpen = next.isOpen && !isOpen;
  useEffect(() => {
    // The state is worked out from what holds after the wait, not from what held before it. The
    // returned function is the effect's cleanup, which React runs when the status changes or the
    // dialog has opened.
    if (wantsToOpen) return whenHandsRest(QUIET_MS, () => setDialog((now) => afterStatus(now, status)));
    return undefined;
  }, [wantsToOpen, status]);

  // The buttons and the dialog's own closing both come here. After a version that was taken back
  // the host is told too, since it goes on only when that has been read.
  function close(): void {
    setDialog(afterClosing(dialog));
    if (isTakenBack) void desktopAPI.updater.acknowledge();
  }
  const isReady = news?.status === "downloaded";
  const isDownloading = news?.status === "downloading";
  const isTakenBack = news?.status === "taken-back";
  return (
    <Dialog
      isOpen={isOpen}
      onClose={close}
      testId="update-dialog"
      size="small"
      {...wordsFor(news)}
      onOpenAutoFocus={(event) => {
        // On the dialog itself: no key that was meant for something else presses a button.
        event.preventDefault();
        (event.target as HTMLElement).focus();
      }}
      actions={
        isReady ? (
          <>
            <Button onClick={close}>稍后重启</Button>
            <Button kind="primary" isBusy={install.isBusy} disabled={!isSettled} onClick={() => install.run()}>
              立即重启更新
            </Button>
          </>
        ) : (
          <Button onClick={close}>{isDownloading ? "后台下载" : "知道了"}</Button>
        )
      }
    >
      {isDownloading && news.progress.total > 0 ? (
        <DownloadProgress {...news.progress} />
      ) : (
        notes &&
        !isDownloading &&
        !isTakenBack && (
          <div className="max-h-80 overflow-y-auto rounded-md border border-border px-4 py-3">
            <Markdown>{notes}</Markdown>
          </div>
        )
      )}
    </Dialog>
  );
}

/**
 * The default covers a version just found, and also the closed dialog that has had no news yet,
 * whose version is then empty.
 */
function wordsFor(news: UpdateNews | undefined): { title: string; description: string } {
  const version = news?.version ?? "";
  switch (news?.status) {
    case "downloaded":
      return { title: "更新已就绪", description: `v${version} 已下载完成，重启应用即可完成更新。` };
    case "downloading":
      return { title: "正在下载更新", description: `正在下载 v${version}...` };
    case "taken-back":
      return {
        title: "新版本没有能够启动",
        description: `v${version} 启动失败，已换回 v${runningVersion}。你的数据没有改动。`,
      };
    case "error":
      return {
        title: `v${version} 没能下载`,
        description: `${news.error}。可以在“设置 → 关于”里重试，会从中断的地方继续。`,
      };
    default:
      return { title: "发现新版本", description: `v${version} 已发布，正在后台下载更新。` };
  }
}

type ProgressOf = Extract<UpdateStatus, { status: "downloading" }>["progress"];

/**
 * The percentage goes to the bar as a share: 45 becomes 0.45. While the total is still 0 the
 * dialog leaves this out and shows only its words.
 */
function DownloadProgress({ percent, transferred, total, bytesPerSecond }: ProgressOf) {
  return (
    <div className="flex flex-col gap-2">
      <Progress label="下载进度" value={percent / 100} />
      <p className="flex justify-between text-caption text-muted-foreground tabular-nums">
        <span>
          {sizeText(transferred)} / {sizeText(total)}
        </span>
        <span>{sizeText(bytesPerSecond)}/s</span>
      </p>
    </div>
  );
}

/** The notes that came with this program first; a newer version's come with its offer. */
function useNotes(news: UpdateNews | undefined): string | undefined {
  const version = news?.version;
  const [builtin, setBuiltin] = useState<{ version: string; notes: string | undefined }>();
  useEffect(() => {
    if (!version) return;
    // An answer that arrives after the version has changed or the dialog has gone is dropped.
    let isCurrent = true;
    builtinNotesOf(version).then(
      (notes) => isCurrent && setBuiltin({ version, notes }),
      (error: unknown) => console.error("[更新弹窗] 获取本地更新日志失败:", error),
    );
    return () => void (isCurrent = false);
  }, [version]);
  const offered = news && "releaseNotes" in news ? news.releaseNotes : undefined;
  // Until the notes of a new version arrive, the state still holds those of the former one, hence
  // the comparison. Missing or empty built-in notes, or a failed reading, leave the ones that came
  // with the offer.
  return (builtin?.version === version && builtin?.notes) || offered;
}

/**
 * Tells whether the value has stayed the same for SETTLING_MS. When "downloading" becomes
 * "downloaded" the result is false in that same render, because the state still holds the old
 * value, and turns true 800 ms later. A further change starts the wait again. The first value
 * counts as settled from the start.
 */
function useSettled(value: string | undefined): boolean {
  const [settled, setSettled] = useState(value);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), SETTLING_MS);
    return () => clearTimeout(timer);
  }, [value]);
  return settled === value;
}
