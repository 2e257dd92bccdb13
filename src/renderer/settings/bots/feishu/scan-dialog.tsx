/*
 * Shows the dialog in which a person creates a Feishu bot by scanning a code. It keeps no state of
 * its own: useRegistration starts with the mounting, and the phase that it reports decides the
 * body as well as the buttons.
 */
import { CircleCheck } from "lucide-react";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { ExternalLink } from "../../../ui/external-link";
import { Notice } from "../../../ui/notice";
import { StatusNotice } from "../../../ui/status-notice";
import type { BotSettings } from "../platforms";
import { useRegistration, type Registration } from "./use-registration";

/**
 * A status that is missing here, such as the blank one before the first report, falls back to the
 * text for a ready code in Progress.
 */
const statusTexts: Record<string, string> = {
  polling: "等待扫码确认中…",
  slow_down: "轮询节奏已自动放慢",
  domain_switched: "已切换到国际版域名",
};

interface ScanDialogProps {
  onClose(): void;
  /** Its secret is with the host. */
  onSave(bot: BotSettings): Promise<void>;
}

export function ScanDialog({ onClose, onSave }: ScanDialogProps) {
  // An error has two ways on. With canSave the app exists already and only the save is repeated;
  // without it the whole registration starts again with a new code.
  const { state, status, retry, saveAgain } = useRegistration(onSave);
  // Closing unmounts the hook, and with it go the credentials that a failed save needs for another
  // try. So both the dialog's own closing and the button are held back until the save has ended.
  const isBusy = state.phase === "saving";
  return (
    <Dialog
      isOpen
      title="扫码创建飞书 Bot"
      description="飞书后端将自动创建一个 PersonalAgent 应用，扫码完成后 Riziro 会自动保存凭证并启动 Bot，整个过程无需手动复制 App ID / Secret。扫码的人可以通过它指挥这台电脑。"
      onClose={() => !isBusy && onClose()}
      actions={
        <>
          {state.phase === "error" && (
            <Button kind="primary" onClick={state.canSave ? saveAgain : retry}>
              {state.canSave ? "重试保存" : "重新获取二维码"}
            </Button>
          )}
          <Button disabled={isBusy} onClick={onClose}>
            {state.phase === "success" ? "关闭" : "取消"}
          </Button>
        </>
      }
    >
      <Progress state={state} status={status} />
    </Dialog>
  );
}

/**
 * The switch covers every phase of Registration, and the narrowing by phase is what makes code and
 * error readable in their cases.
 */
function Progress({ state, status }: { state: Registration; status: string }) {
  switch (state.phase) {
    case "idle":
      return <StatusNotice isLoading message="正在向飞书申请二维码…" />;
    case "saving":
      return <StatusNotice isLoading message="应用已创建，正在安全保存凭据…" />;
    // An empty message gets the general text too, which is why the fallback uses || and not ??.
    case "error":
      return (
        <Notice tone="danger" title="创建失败">
          {state.error || "未知错误，请稍后重试"}
        </Notice>
      );
    case "success":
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
    // The picture can be missing while the link is there. A text then takes its place, and the
    // link, shown in both cases, remains the way to go on.
    case "qrcode":
      return (
        <div className="flex flex-col items-center gap-2 text-center text-control">
          {state.code.dataUrl ? (
            // A camera needs the light ground also in the dark.
            <img src={state.code.dataUrl} alt="飞书扫码注册二维码" width={240} className="rounded-md bg-white" />
          ) : (
            <p className="py-8">二维码生成失败，请用浏览器打开</p>
          )}
          <p>用飞书 App 「扫一扫」，按提示完成应用创建</p>
          <p role="status" className="text-caption text-muted-foreground">
            {statusTexts[status] ?? "二维码已就绪"}
          </p>
          <ExternalLink href={state.code.url}>或在浏览器中打开链接</ExternalLink>
        </div>
      );
  }
}
