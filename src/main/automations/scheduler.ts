import type { DesktopRuntime, Release } from "@riziro/desktop";
import type { Automation } from "@riziro/shared/messages";
import type { AutomationService } from "./service";

/** Nobody waits longer than this for a look: clocks are set, and a busy session becomes free. */
const LONGEST_WAIT_MS = 30_000;

interface SchedulerPorts {
  service: Pick<AutomationService, "listAutomations">;
  presence: Pick<DesktopRuntime["presence"], "onPower">;
  run(automation: Automation): Promise<void>;
}

/** Starts what is due. What is waiting for its session stays due, and is looked at again. */
export function createAutomationScheduler({ service, presence, run }: SchedulerPorts) {
  let timer: NodeJS.Timeout | undefined;
  let ignorePower: Release | undefined;

  function look(): void {
    clearTimeout(timer);
    const now = Date.now();
    let wait = LONGEST_WAIT_MS;
    try {
      for (const automation of service.listAutomations()) {
        const { active, nextRunAt = Infinity, name, pendingTriggers = [] } = automation;
        // Somebody wanted it at once, and its session was busy.
        const isAskedFor = pendingTriggers.some(({ kind, status }) => kind === "manual" && status === "queued");
        if (active && nextRunAt > now) wait = Math.min(wait, nextRunAt - now);
        if (isAskedFor || (active && nextRunAt <= now)) {
          run(automation).catch((error: unknown) => console.error(`[定时任务] ${name} 未能执行:`, error));
        }
      }
    } catch (error) {
      console.error("[定时任务] 检查到期任务失败:", error);
    }
    timer = setTimeout(look, wait);
    timer.unref();
  }

  return {
    start(): void {
      if (timer) return;
      ignorePower = presence.onPower((event) => event === "resumed" && look());
      look();
    },
    /** Something has changed: a due time may be nearer now. */
    renew(): void {
      if (!timer) return;
      clearTimeout(timer);
      timer = setTimeout(look, 0);
    },
    stop(): void {
      clearTimeout(timer);
      timer = undefined;
      ignorePower?.();
    },
  };
}
