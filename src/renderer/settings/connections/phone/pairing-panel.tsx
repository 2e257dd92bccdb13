/*
 * Shows the one-time code for a new phone, and below it the last refusal and the paired phones. A
 * single usePairing call feeds both the code and PairedPhones, so they share one isBusy: while it
 * is set, neither a new code nor a revocation can be started. RefusedPhone does its own reading.
 */
import { RefreshCw } from "lucide-react";
import { Button } from "../../../ui/button";
import { SettingGroup } from "../../../ui/setting-group";
import { Spinner } from "../../../ui/spinner";
import { PairedPhones } from "./paired-phones";
import { RefusedPhone } from "./refused-phone";
import { usePairing } from "./use-pairing";

/** The code for a new phone, and the phones that have scanned one. */
export function PairingPanel() {
  const pairing = usePairing();
  const { code, secondsLeft, isBusy, isGenerating, error, refresh } = pairing;
  // A code that has run out can still be held in code, so having one is not enough to show it. At
  // 0 seconds the picture gives way to text, and it is also hidden while a new one is generated or
  // after an error.
  const isShown = code !== null && secondsLeft > 0 && !isGenerating && !error;
  return (
    <>
      <SettingGroup>
        <div className="flex flex-wrap items-center gap-6 p-5">
          <div
            role="group"
            aria-label="配对码托盘"
            className="flex size-56 shrink-0 items-center justify-center rounded-lg bg-white p-2 text-black"
          >
            {isShown ? (
              <img src={code.dataUrl} alt="Kelvo 一次性配对二维码" className="size-full" />
            ) : (
              <p role="status" className="flex flex-col items-center gap-2 text-control">
                {isGenerating && <Spinner />}
                {trayText({ isGenerating, hasError: Boolean(error), hasCode: code !== null })}
              </p>
            )}
          </div>
          <div className="flex min-w-0 flex-1 basis-48 flex-col items-start gap-3 text-control">
            <h3 className="text-body font-semibold">用 Kelvo 扫码</h3>
            {error ? (
              <p role="alert" className="text-danger">
                {error}
              </p>
            ) : (
              code && (
                <p className="text-muted-foreground tabular-nums">
                  {secondsLeft > 0 ? `配对码 ${secondsLeft} 秒后过期` : "请刷新配对码后重新扫描。"}
                </p>
              )
            )}
            <p className="text-muted-foreground">扫码的人可以指挥这台电脑：运行命令，读取和修改文件。</p>
            <Button icon={<RefreshCw />} disabled={isBusy} onClick={refresh}>
              {error ? "重试生成配对码" : "刷新配对码"}
            </Button>
          </div>
        </div>
      </SettingGroup>
      <RefusedPhone />
      <PairedPhones {...pairing} />
    </>
  );
}

/**
 * The order matters because several flags can hold at once. Generating comes first, so a retry
 * after an error shows progress instead of the old failure. After that, a code that is held but
 * not shown must have expired, and no code at all means that the first one is still to come.
 */
function trayText(tray: { isGenerating: boolean; hasError: boolean; hasCode: boolean }): string {
  if (tray.isGenerating) return "正在生成配对码…";
  if (tray.hasError) return "配对码暂不可用";
  return tray.hasCode ? "二维码已过期" : "正在准备配对码…";
}
