/*
 * Two toolbar buttons share one capture routine and differ only in the mode they pass, clipboard
 * or file. A click has the document prepared here, hands the result to the host together with the
 * dark flag and the mode, and turns the answer into a toast. The busy state drives the spinner and
 * disables both buttons.
 */
import type { Editor } from "@tiptap/core";
import { Camera, ImageDown } from "lucide-react";
import { useRef, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { IconButton } from "../../ui/icon-button";
import { Spinner } from "../../ui/spinner";
import { Tooltip } from "../../ui/tooltip";
import { prepareEditorScreenshot } from "./prepare-screenshot";

/** Makes a picture of the whole document. */
export function ScreenshotButtons({ editor }: { editor: Editor }) {
  const [isBusy, setIsBusy] = useState(false);
  // State shows its new value only after a render; the ref changes at once and so stops a second
  // click that comes before the buttons are disabled.
  const isRunning = useRef(false);

  async function capture(mode: "clipboard" | "file"): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setIsBusy(true);
    try {
      // Lets React commit the busy state before the long synchronous copying of the document
      // begins.
      await new Promise((resolve) => requestAnimationFrame(resolve));
      const prepared = await prepareEditorScreenshot(editor);
      const isDark = document.documentElement.classList.contains("dark");
      // A host that answers without success leads to a warning; only something thrown leads to the
      // error toast.
      const { success, message } = await desktopAPI.screenshotCapture({ ...prepared, isDark, mode });
      if (success) toast.success(message);
      else toast.warning(message);
    } catch (error) {
      console.error("[截图] 失败:", error);
      toast.error(failureText(error) || "截图失败");
    } finally {
      isRunning.current = false;
      setIsBusy(false);
    }
  }
  return (
    <>
      {isBusy && (
        <Tooltip text="生成截图中" side="bottom">
          <span role="status" aria-label="截图处理中" className="mx-1 flex text-muted-foreground *:size-4">
            <Spinner />
          </span>
        </Tooltip>
      )}
      <IconButton
        label="截图到剪贴板"
        tooltipSide="bottom"
        icon={<Camera />}
        disabled={isBusy}
        onClick={() => void capture("clipboard")}
      />
      <IconButton
        label="截图保存文件"
        tooltipSide="bottom"
        icon={<ImageDown />}
        disabled={isBusy}
        onClick={() => void capture("file")}
      />
    </>
  );
}
