import type { CoreTarget } from "@riziro/shared";
import { useAtomValue, useSetAtom } from "jotai";
import { Cpu, Settings } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { currentTarget, isCoreReady } from "../../state/core-target/core-rules";
import { coreTargetStateAtom } from "../../state/core-target/core-target-atoms";
import { openSettingsAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { Popover } from "../../ui/popover";

/** Shows with what the window works, this desktop or a Core, and leads to the others. */
export function CoreSwitcher() {
  const state = useAtomValue(coreTargetStateAtom);
  const openSettings = useSetAtom(openSettingsAtom);
  const [isOpen, setIsOpen] = useState(false);
  const select = useAction("连接未完成，请重试。", async (id: string) => void (await desktopAPI.selectCoreTarget(id)));
  const current = currentTarget(state);
  if (!current) return null;
  const dot = isCoreReady(state) ? "bg-success" : current.status === "error" ? "bg-danger" : "bg-muted-foreground/50";
  return (
    <Popover
      label="切换内核"
      side="right"
      align="end"
      isOpen={isOpen}
      onOpenChange={setIsOpen}
      trigger={
        <span className="relative flex">
          <IconButton
            label={`当前内核：${current.name}`}
            tooltip={`内核：${current.name}`}
            tooltipSide="right"
            icon={<Cpu />}
            aria-expanded={isOpen}
          />
          <span aria-hidden className={`absolute top-1 right-1 size-1.5 rounded-full ${dot}`} />
        </span>
      }
    >
      <div role="group" aria-label="切换 Core" aria-busy={select.isBusy} className="flex flex-col gap-1">
        {state.targets.map((target) => (
          <button
            key={target.id}
            type="button"
            aria-pressed={target === current}
            disabled={select.isBusy}
            onClick={() => select.run(target.id)}
            className="flex min-h-9 items-center gap-2 rounded-md px-2 text-left text-control live:hover:bg-hover aria-pressed:bg-primary-soft"
          >
            <span className="min-w-0 flex-1 truncate">{target.name}</span>
            <span className="text-caption text-muted-foreground">{statusOf(target)}</span>
          </button>
        ))}
        <Button
          kind="quiet"
          icon={<Settings />}
          onClick={() => {
            setIsOpen(false);
            openSettings("bots");
          }}
        >
          设置内核
        </Button>
      </div>
    </Popover>
  );
}

function statusOf({ kind, status }: CoreTarget): string {
  if (kind === "local") return "本机";
  return status === "connected" ? "已连接" : status === "connecting" ? "正在连接" : "未连接";
}
