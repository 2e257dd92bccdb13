/** Lines that could not be opened are tried again, and after a sleep nobody trusts those that seem to be open. */
import type { MessengersPorts } from "./ports";
import type { Bots } from "./bots";

const HEALTH_CHECK_MS = 60_000;
/** The network needs a moment too. */
const AFTER_WAKING_MS = 3000;

export function createSelfHealing(platforms: readonly Pick<Bots, "recover">[], presence: MessengersPorts["presence"]) {
  let isHealing = false;
  let releases: (() => void)[] = [];

  async function heal(reason: string, isForAll: boolean): Promise<void> {
    if (isHealing) return;
    isHealing = true;
    if (isForAll) console.info(`[Bridge Registry] 自愈恢复，原因：${reason}`);
    try {
      for (const { recover } of platforms) {
        await recover(isForAll).catch((error: unknown) => console.error("[Bridge Registry] 自愈恢复失败:", error));
      }
    } finally {
      isHealing = false;
    }
  }

  return {
    start(): void {
      if (releases.length > 0) return;
      let waking: NodeJS.Timeout | undefined;
      const check = setInterval(() => void heal("定时健康检查", false), HEALTH_CHECK_MS).unref();
      const release = presence.onPower((event) => {
        if (event === "locked") return;
        clearTimeout(waking);
        const reason = event === "resumed" ? "系统恢复" : "屏幕解锁";
        // A screen is unlocked many times a day, and mostly nothing was wrong.
        waking = setTimeout(() => void heal(reason, event === "resumed"), AFTER_WAKING_MS).unref();
      });
      releases = [release, () => clearInterval(check), () => clearTimeout(waking)];
      console.info("[Bridge Registry] 自愈守护已启动");
    },
    stop(): void {
      for (const release of releases.splice(0)) release();
    },
  };
}
