import type { DesktopRuntime, Release } from "@riziro/desktop";
import type { Automation } from "@riziro/shared/messages";
import type { AutomationService } from "./service";

/** Nobody waits longer than this for a look: clocks are set, and a busy session becomes free. */
const LONGEST_WAIT_MS = 30_000;
/** Each run may be a program of its own. The other automations stay due, and follow. */
const MOST_AT_ONCE = 6;

interface SchedulerPorts {
  service: Pick<AutomationService, "listAutomations" | "getAutomation" | "correctDueTimes">;
  presence: Pick<DesktopRuntime["presence"], "onPower">;
  run(automation: Automation): Promise<void>;
  /** The automation's run has asked the person something, and may wait for hours. */
  waitsForPerson(id: string): boolean;
}

function isDue({ active, nextRunAt = Infinity, pendingTriggers = [] }: Automation, now: number): boolean {
  // Somebody wanted it at once, and its session was busy.
  const isAskedFor = pendingTriggers.some(({ kind, status }) => kind === "manual" && status === "queued");
  return isAskedFor || (active && nextRunAt <= now);
}

/** Starts what is due. What is waiting for its session stays due, and is looked at again. */
export function createAutomationScheduler(ports: SchedulerPorts) {
  const { service, presence, run, waitsForPerson } = ports;
  let timer: NodeJS.Timeout | undefined;
  let ignorePower: Release | undefined;
  let lastLookAt = Infinity;
  const attempts = new Set<string>();
  /** The longest due first. */
  let waiting: string[] = [];

  function look(): void {
    clearTimeout(timer);
    let wait = LONGEST_WAIT_MS;
    try {
      wait = Math.min(wait, startDue());
    } catch (error) {
      console.error("[定时任务] 检查到期任务失败:", error);
    }
    timer = setTimeout(look, wait);
    timer.unref();
  }

  /** Gives the time until the next one is due. */
  function startDue(): number {
    const now = Date.now();
    if (now < lastLookAt) service.correctDueTimes();
    lastLookAt = now;
    const automations = service.listAutomations();
    waiting = automations
      .filter((automation) => isDue(automation, now) && !attempts.has(automation.id))
      .sort((one, other) => (one.nextRunAt ?? 0) - (other.nextRunAt ?? 0))
      .map(({ id }) => id);
    startWaiting();
    return automations.reduce(
      (wait, { active, nextRunAt = 0 }) => (active && nextRunAt > now ? Math.min(wait, nextRunAt - now) : wait),
      Infinity,
    );
  }

  function startWaiting(): void {
    const isFull = () => [...attempts].filter((id) => !waitsForPerson(id)).length >= MOST_AT_ONCE;
    while (timer && waiting.length > 0 && !isFull()) {
      const id = waiting.shift()!;
      const automation = service.getAutomation(id);
      if (automation && isDue(automation, Date.now())) void attempt(automation);
    }
  }

  async function attempt(automation: Automation): Promise<void> {
    attempts.add(automation.id);
    try {
      await run(automation);
    } catch (error) {
      console.error(`[定时任务] ${automation.name} 未能执行:`, error);
    }
    attempts.delete(automation.id);
    startWaiting();
  }

  return {
    start(): void {
      if (timer) return;
      ignorePower = presence.onPower((event) => event === "resumed" && look());
      timer = setTimeout(look, 0);
      console.info(`[定时任务] 调度器已启动，tick 周期 ${LONGEST_WAIT_MS / 1000}s`);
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
