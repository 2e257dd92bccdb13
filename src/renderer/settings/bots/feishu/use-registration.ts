/*
 * Registers a Feishu app through the host and saves it as a bot, as a hook whose state moves from
 * idle over qrcode and saving to success, or to error. The effect subscribes to the host's events,
 * starts the registration and puts its result into a ref, from which store builds the bot settings
 * for the caller's save. A retry runs the effect anew by raising tries, while saveAgain repeats
 * only the last step.
 */
import type { FeishuAppRegistration } from "@riziro/shared/messages";
import { useCallback, useEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import type { BotSettings } from "../platforms";

interface ScannedCode {
  url: string;
  /** Blank when it could not be drawn. */
  dataUrl: string;
  /**
   * In seconds: the timer multiplies it by 1000, so 300 becomes 300,000 ms.
   */
  expireIn: number;
}

export type Registration =
  | { phase: "idle" | "saving" | "success" }
  | { phase: "qrcode"; code: ScannedCode }
  | { phase: "error"; error: string; canSave: boolean };

const EXPIRED = "二维码已过期，请重新获取";

/** From the code to the saved bot. What an earlier try still brings is dropped. */
export function useRegistration(save: (bot: BotSettings) => Promise<void>) {
  const [state, setState] = useState<Registration>({ phase: "idle" });
  const [status, setStatus] = useState("");
  const [tries, setTries] = useState(0);
  // Holds the result until a save has succeeded, so that a failed one can be repeated without
  // another scan.
  const made = useRef<FeishuAppRegistration>(undefined);
  const saveNow = useRef(save);
  // Runs after every render. This way store can keep one identity, which the effect below depends
  // on, and still call the newest save.
  useEffect(() => void (saveNow.current = save));

  const store = useCallback(async () => {
    if (!made.current) return;
    // Without an operator's id the list of allowed users comes out empty instead of holding a
    // blank entry.
    const { appId: account, operatorOpenId } = made.current;
    setState({ phase: "saving" });
    try {
      await saveNow.current({
        name: "飞书助手",
        enabled: true,
        account,
        secret: "",
        // Who has scanned the code is the first whom it serves.
        allowedUserIds: [operatorOpenId].filter(Boolean),
      });
      made.current = undefined;
      setState({ phase: "success" });
    } catch (error) {
      console.error("[飞书扫码注册] 保存失败:", error);
      const text = "应用已创建，但保存失败。凭据保留在当前弹窗，请重试保存。";
      setState({ phase: "error", error: text, canSave: true });
    }
  }, []);

  useEffect(() => {
    let isOver = false;
    let expiry: number | undefined;
    function fail(error: string) {
      if (isOver) return;
      // The first failure ends the try: a result or rejection that comes later no longer changes
      // the state.
      isOver = true;
      setState({ phase: "error", error, canSave: false });
    }
    // Subscribed before the registration is started, so that its first code cannot be missed.
    const releases = [
      desktopAPI.onFeishuRegisterQrcode((code) => {
        if (isOver) return;
        setState({ phase: "qrcode", code });
        // A new code brings its own lifetime, so the timer of the one before must not run on.
        clearTimeout(expiry);
        expiry = window.setTimeout(() => {
          // Failing comes before cancelling: should the cancelled registration reject, its error
          // cannot replace the text about the expiry.
          fail(EXPIRED);
          void desktopAPI.cancelFeishuRegistration();
        }, code.expireIn * 1000);
      }),
      desktopAPI.onFeishuRegisterStatus((progress) => setStatus(progress.status)),
    ];
    desktopAPI.registerFeishuApp().then(
      (result) => {
        if (isOver) return;
        clearTimeout(expiry);
        made.current = result;
        void store();
      },
      (error: unknown) => fail(failureText(error)),
    );
    // Runs on unmounting and before each further try. A failed cancellation is ignored, as nothing
    // here waits for it any more.
    return () => {
      isOver = true;
      clearTimeout(expiry);
      for (const release of releases) release();
      desktopAPI.cancelFeishuRegistration().catch(() => {});
    };
  }, [tries, store]);

  function retry(): void {
    setState({ phase: "idle" });
    setStatus("");
    setTries((count) => count + 1);
  }
  return { state, status, retry, saveAgain: () => void store() };
}
