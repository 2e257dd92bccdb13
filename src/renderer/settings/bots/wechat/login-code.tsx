/*
 * Shows the code for logging in to WeChat, with a button to cancel. It keeps no login state: text
 * and picture follow the bridge state that is passed in, and WeChatAccount takes it off the screen
 * when the status is no longer one of scanning.
 */
import type { WeChatBridgeState } from "@riziro/shared/messages";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { Button } from "../../../ui/button";
import { StatusNotice } from "../../../ui/status-notice";

export function LoginCode({ state: { status, qrCodeData } }: { state: WeChatBridgeState }) {
  // Stands above the early return because a hook must run on every render, with or without a code.
  const cancel = useAction("没能取消", () => desktopAPI.cancelWeChatLogin());
  // The scanning status can be there before the picture is, and the image would then have no
  // source.
  if (!qrCodeData) return <StatusNotice isLoading message="正在向微信申请二维码…" />;
  return (
    <div className="flex flex-col items-center gap-3 p-4 text-center text-control">
      {/* A camera needs the light ground also in the dark. */}
      <img src={qrCodeData} alt="微信登录二维码" width={240} className="rounded-md bg-white" />
      <p role="status">{status === "scanned" ? "已扫码，请在手机上确认" : "用微信「扫一扫」登录"}</p>
      <p className="text-caption text-muted-foreground">扫码的人可以通过微信指挥这台电脑：运行命令，读取和修改文件。</p>
      <Button isBusy={cancel.isBusy} onClick={() => cancel.run()}>
        取消
      </Button>
    </div>
  );
}
