/*
 * Warns when the current Core is not connected and, for a remote one, offers to retry or to return
 * to this computer. The state of the connection comes from a shared atom, and a timer holds the
 * bar back until the interruption has lasted a while. Both buttons select a target by its id, but
 * the way home runs through the hook for leaving a target, whereas a retry stays with the same
 * one.
 */
import { useAtomValue } from "jotai";
import { CloudOff } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { currentTarget } from "../../state/core-target/core-rules";
import { coreTargetStateAtom } from "../../state/core-target/core-target-atoms";
import { useTurn } from "../../state/core-target/leave-target";
import { Button } from "../../ui/button";
import { Spinner } from "../../ui/spinner";

/** A short interruption heals before anybody needs to know of it. */
const patienceMs = 1500;

const select = async (id: string) => void (await desktopAPI.selectCoreTarget(id));

/** Says that the Core with which the window works is away, why, and that what is typed meanwhile stays. */
export function CoreAwayBar() {
  const state = useAtomValue(coreTargetStateAtom);
  const target = currentTarget(state);
  const isOfflineAtStart = state.startup === "offline";
  // Having no target at all does not count as away.
  const isAway = target !== undefined && target.status !== "connected";
  const [isShown, setIsShown] = useState(false);
  const retry = useAction("还是连不上", select);
  const goHome = useTurn("没能切回本机", select);

  useEffect(() => {
    if (!isAway) return;
    // A break of 800 ms ends before the 1500 ms are over, and its cleanup cancels the timer
    // unseen. The effect depends on the plain yes or no, so a change from connecting to error does
    // not start the wait again.
    const patience = setTimeout(() => setIsShown(true), patienceMs);
    return () => {
      clearTimeout(patience);
      // Reset so that the next interruption has to wait its full time too.
      setIsShown(false);
    };
  }, [isAway]);

  // Apart from the bar and without its delay, a start with the chosen Core offline is announced by
  // a toast.
  useEffect(() => {
    if (!isOfflineAtStart) return;
    toast.info("所选 Core 暂时离线，已保留原目标；可重试连接或主动切回本机", { id: "core-startup-offline" });
  }, [isOfflineAtStart]);

  // When the connection returns, this render still sees the bar as shown, because the cleanup runs
  // only afterwards; the second check hides it at once. It also assures the lines below that there
  // is a target.
  if (!isShown || !isAway) return null;
  // A local target takes the fixed values here: no error text, and retrying counts as under way.
  const { lastError, reconnecting } = target.kind === "remote" ? target : { reconnecting: true };
  const name = target.kind === "remote" ? `「${target.name}」` : "这台电脑上的内核";
  // The Core on this computer is started whenever it is missing.
  const isStarting = target.kind === "local" && target.status === "connecting";
  return (
    <div
      role="status"
      className="flex min-h-10 flex-wrap items-center gap-x-3 gap-y-1 border-b border-border bg-warning-soft px-4 py-1 text-control"
    >
      <span className="flex shrink-0 text-warning *:size-4">{isStarting ? <Spinner /> : <CloudOff aria-hidden />}</span>
      <p className="min-w-0 flex-1 basis-64 wrap-anywhere">
        <span className="font-medium">
          {isStarting ? "正在启动" : "连不上"}
          {name}
        </span>
        <span className="text-muted-foreground">
          {lastError && `：${lastError}`}。{reconnecting && !isStarting ? "正在自动重试，" : ""}已输入的内容会保留。
        </span>
      </p>
      {target.kind === "remote" && (
        <>
          <Button size="small" isBusy={retry.isBusy} onClick={() => retry.run(target.id)}>
            立即重试
          </Button>
          <Button size="small" kind="quiet" isBusy={goHome.isBusy} onClick={() => goHome.run("local")}>
            切回本机
          </Button>
        </>
      )}
    </div>
  );
}
