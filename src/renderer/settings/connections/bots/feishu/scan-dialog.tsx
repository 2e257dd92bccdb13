/*
 * Runs the scan that creates a Feishu bot and shows its progress in a dialog. `useScan` merges two
 * sources into one state: pushed bot changes bring the code and the progress, and the promise of
 * the start call brings the end. `ScanDialog` derives from that state when it may be closed and
 * when a retry is offered, and `Progress` picks the one view that fits.
 */
import type { BotScan } from "@riziro/shared/messages";
import { CircleCheck } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { failureText } from "../../../../lib/failure-text";
import { Button } from "../../../../ui/button";
import { Dialog } from "../../../../ui/dialog";
import { ExternalLink } from "../../../../ui/external-link";
import { Notice } from "../../../../ui/notice";
import { StatusNotice } from "../../../../ui/status-notice";

/** Until there is a bot. What an earlier try still brings is dropped. */
function useScan() {
  const [scan, setScan] = useState<BotScan & { isDone?: boolean }>({});
  // Counts the retries only to make the effect below run again.
  const [tries, setTries] = useState(0);
  useEffect(() => {
    // Belongs to one run of the effect. It is set by the first outcome or by the cleanup, and
    // after that neither pushes nor a late promise can change the state.
    let isOver = false;
    const release = desktopAPI.onBotsChanged((platform, now) => {
      if (platform === "feishu" && now.scan && !isOver) setScan(now.scan);
    });
    function end(outcome: { isDone: boolean } | { failure: string }) {
      // Merges instead of replacing, so `isMade` survives a failure. The dialog needs it to tell a
      // failed save from a failed scan.
      if (!isOver) setScan((last) => ({ ...last, ...outcome }));
      isOver = true;
    }
    desktopAPI.startBotScan("feishu").then(
      (isDone) => end(isDone ? { isDone } : { failure: "已经开始另一次扫码" }),
      (error: unknown) => end({ failure: failureText(error) }),
    );
    // Runs before the next try as well as on unmount, so the old listener is gone before the new
    // one is attached.
    return () => {
      isOver = true;
      release();
    };
  }, [tries]);
  // Kept apart from the effect above, whose cleanup also runs on a retry; only unmounting cancels
  // the scan. A failing cancel is swallowed, as the dialog that could show it is gone.
  useEffect(() => () => void desktopAPI.cancelBotScan("feishu").catch(() => {}), []);

  function again(): void {
    setScan({});
    setTries((count) => count + 1);
  }
  return { scan, again };
}

export function ScanDialog({ onClose }: { onClose(): void }) {
  const { scan, again } = useScan();
  const { isDone = false, isMade = false, failure } = scan;
  // True between the creation of the app and the end of the save. Closing is blocked then, because
  // unmounting would cancel the scan. With `isMade` and a failure it is false, so the user may
  // retry or leave.
  const isSaving = isMade && !isDone && failure === undefined;
  return (
    <Dialog
      isOpen
      title="扫码创建飞书 Bot"
      description="飞书后端将自动创建一个 PersonalAgent 应用，扫码完成后 Riziro 会自动保存凭证并启动 Bot，整个过程无需手动复制 App ID / Secret。扫码的人可以通过它指挥这台电脑。"
      onClose={() => !isSaving && onClose()}
      actions={
        <>
          {failure !== undefined && (
            <Button kind="primary" onClick={again}>
              {isMade ? "重试保存" : "重新获取二维码"}
            </Button>
          )}
          <Button disabled={isSaving} onClick={onClose}>
            {isDone ? "关闭" : "取消"}
          </Button>
        </>
      }
    >
      <Progress {...scan} />
    </Dialog>
  );
}

function Progress({ code, progress = "二维码已就绪", isMade, isDone, failure }: ReturnType<typeof useScan>["scan"]) {
  // Comes first because a failed state may still hold `code` and `isMade`. An empty failure text
  // counts as a failure too and gets the general wording.
  if (failure !== undefined) {
    return (
      <Notice tone="danger" title="创建失败">
        {isMade ? "应用已创建，但保存失败。凭据保留在当前弹窗，请重试保存。" : failure || "未知错误，请稍后重试"}
      </Notice>
    );
  }
  if (isDone) {
    return (
      <div className="flex flex-col items-center gap-2 py-4 text-center">
        <CircleCheck aria-hidden className="size-8 text-success" />
        <p className="font-medium">应用创建成功</p>
        <p className="text-control text-muted-foreground">已自动保存配置，正在启动 Bot…</p>
        <p className="text-control text-muted-foreground">
          现在就可以在飞书里搜索这个 Bot 并发送第一条消息。云文档和日历能力可稍后在高级设置中按工作区启用。
        </p>
      </div>
    );
  }
  // Must precede the code view, since `code` can still be set once the app has been made.
  if (isMade) return <StatusNotice isLoading message="应用已创建，正在安全保存凭据…" />;
  if (!code) return <StatusNotice isLoading message="正在向飞书申请二维码…" />;
  return (
    <div className="flex flex-col items-center gap-2 text-center text-control">
      {code.picture ? (
        // A camera needs the light ground also in the dark.
        <img src={code.picture} alt="飞书扫码注册二维码" width={240} className="rounded-md bg-white" />
      ) : (
        <p className="py-8">二维码生成失败，请用浏览器打开</p>
      )}
      <p>用飞书 App 「扫一扫」，按提示完成应用创建</p>
      <p role="status" className="text-caption text-muted-foreground">
        {progress}
      </p>
      <ExternalLink href={code.url}>或在浏览器中打开链接</ExternalLink>
    </div>
  );
}
