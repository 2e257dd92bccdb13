import { UnavailableError, type DesktopRuntime, type DesktopWindow } from "@riziro/desktop";

/** Each window counts what waits in it, and the application's one badge shows them all together. */
export function registerBadgeHandler({ messages, system }: Pick<DesktopRuntime, "messages" | "system">): void {
  const counts = new Map<DesktopWindow, number>();

  /** Whether the badge shows the sum now. */
  async function show(): Promise<boolean> {
    const sum = [...counts.values()].reduce((total, count) => total + count, 0);
    try {
      await system.showBadge(sum);
      return true;
    } catch (error) {
      if (!(error instanceof UnavailableError)) console.error("[角标] 无法更新:", error);
      return false;
    }
  }

  messages.handle("dock-badge:set-count", ({ window }, count) => {
    if (!counts.has(window)) {
      window.on("closed", () => {
        counts.delete(window);
        void show();
      });
    }
    counts.set(window, Number.isFinite(count) ? Math.max(0, Math.trunc(count)) : 0);
    return show();
  });
}
