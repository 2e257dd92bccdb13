/*
 * Shows the current target with a dot for its state, and opens a popover for changing it. A
 * choice, whether made in the strip or with the button that leads home, passes one gate, which
 * refuses it during a change or when the target cannot be chosen. The current target is then
 * selected again directly, while another one goes through the procedure for leaving, which
 * receives the selection as a callback. A failed selection is kept as text and shown in the
 * popover.
 */
import type { CoreTarget } from "@riziro/shared";
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { canChoose, currentTarget, isCoreReady } from "../../state/core-target/core-rules";
import { coreTargetStateAtom } from "../../state/core-target/core-target-atoms";
import { isTurningAtom, leaveTarget } from "../../state/core-target/leave-target";
import { openSettingsAtom, shownConnectionAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { Popover } from "../../ui/popover";
import { CoreSystemIcon } from "./core-system-icon";
import { CoreTargetStrip } from "./core-target-strip";

/**
 * The way home filters the targets with this, so a list without a local target makes the button do
 * nothing.
 */
const isLocal = ({ kind }: CoreTarget) => kind === "local";

/** Shows with what the window works, this desktop or a Core, and leads to the others. */
export function CoreSwitcher() {
  const state = useAtomValue(coreTargetStateAtom);
  const openSettings = useSetAtom(openSettingsAtom);
  const showConnection = useSetAtom(shownConnectionAtom);
  const store = useStore();
  const isBusy = useAtomValue(isTurningAtom);
  const [isOpen, setIsOpen] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const current = currentTarget(state);
  // Stands below the hooks, since their number must not change between renders.
  if (!current) return null;

  // Failures of the call end here as text for the popover and are not thrown on, so the caller
  // that ignores the promise leaves no rejection unhandled. The procedure for leaving likewise
  // sees it resolve.
  async function select(target: CoreTarget): Promise<void> {
    // An error from an earlier attempt goes before the new one starts.
    setError(null);
    try {
      await desktopAPI.selectCoreTarget(target.id);
    } catch (reason) {
      // An empty text falls back to the general message too, which a check for null alone would
      // miss.
      setError(failureText(reason) || "连接未完成，请重试。");
    }
  }

  // Selecting while another change is under way could let two of them overlap, so the busy state
  // is checked here as well as passed to the controls.
  function choose(target: CoreTarget): void {
    if (isBusy || !canChoose(state, target)) return;
    // The one in use is only tried again.
    if (target.id === state.currentId) void select(target);
    else leaveTarget(store, () => select(target));
  }

  // An error during the restoring at startup is not yet shown as one; the dot stays grey until
  // that phase is over.
  const isFailing = current.status === "error" && state.startup !== "restoring";
  // Ready wins over failing, and a target that is neither gets the grey dot.
  const dot = isCoreReady(state) ? "bg-success" : isFailing ? "bg-danger" : "bg-muted-foreground/50";
  return (
    <span className="relative flex flex-col items-center">
      <Popover
        label="切换内核"
        side="right"
        align="end"
        staysOpen
        isOpen={isOpen}
        onOpenChange={setIsOpen}
        trigger={
          <IconButton
            label={`当前内核：${current.name}`}
            tooltip={`内核：${current.name}`}
            tooltipSide="right"
            icon={<CoreSystemIcon target={current} />}
          />
        }
      >
        <div className="flex flex-col gap-3">
          <div className="flex items-center gap-2.5">
            <span className="flex size-9 shrink-0 items-center justify-center rounded-md bg-muted *:size-5">
              <CoreSystemIcon target={current} />
            </span>
            <div className="min-w-0">
              <p title={current.name} className="truncate text-control font-medium">
                {current.name}
              </p>
              <p className="text-caption text-muted-foreground tabular-nums">
                {current.kind === "remote" ? "远程" : "本机"} ·{" "}
                <span role="status">{statusOf(current, state.startup)}</span>
                <Latency target={current} isRestoring={state.startup === "restoring"} />
              </p>
            </div>
          </div>
          <CoreTargetStrip
            state={state}
            isBusy={isBusy}
            onSelect={choose}
            onManage={() => {
              // The open state lives in this component, so leading to the settings has to close
              // the popover explicitly.
              setIsOpen(false);
              showConnection("core");
              openSettings("bots");
            }}
          />
          {/* Of the marks above, none says that it leads back to one's own data. */}
          {current.kind === "remote" && (
            <Button size="small" isBusy={isBusy} onClick={() => state.targets.filter(isLocal).forEach(choose)}>
              切回本机
            </Button>
          )}
          {error && (
            <p role="alert" className="text-caption wrap-anywhere text-danger">
              {error}
            </p>
          )}
        </div>
      </Popover>
      <span aria-hidden className={`pointer-events-none absolute top-1 left-1/2 ml-1.5 size-1.5 rounded-full ${dot}`} />
      {/* Who has windows on two machines sees at a glance which is which. */}
      {current.kind === "remote" && (
        <span
          aria-hidden
          className="pointer-events-none mt-0.5 line-clamp-2 w-11 text-center text-caption leading-tight wrap-anywhere text-primary"
        >
          {current.name}
        </span>
      )}
    </span>
  );
}

/**
 * The order decides. A local target run by the desktop itself is named first, whatever the startup
 * phase. After that restoring wins over the status, so a remote target that is already connected
 * still reads "正在恢复连接". Any status other than connected, an error included, reads "未连接".
 */
function statusOf(target: CoreTarget, startup?: string): string {
  const { status } = target;
  if (target.kind === "local" && target.executionOwner === "legacy") return "桌面直接运行";
  if (startup === "restoring") return "正在恢复连接";
  return status === "connected" ? "已连接" : "未连接";
}

function Latency({ target, isRestoring }: { target: CoreTarget; isRestoring: boolean }) {
  // A figure from a lost or still restoring connection would mislead, so only a settled remote one
  // shows it.
  if (target.kind !== "remote" || target.status !== "connected" || isRestoring) return null;
  const { latencyMs } = target;
  // Compared with undefined so that a latency of 0 still shows as 0 ms.
  if (latencyMs === undefined) return null;
  // The visible text and the label for screen readers share the rounded number: 41.6 becomes 42 in
  // both.
  const shown = Math.round(latencyMs);
  return <span aria-label={`WebSocket 延迟 ${shown} 毫秒`}> · {shown} ms</span>;
}
