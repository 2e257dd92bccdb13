/** A Core elsewhere gets at this desktop's clipboard and browser only when the person has agreed, once for each Core. */
import type { DesktopRuntime } from "@riziro/desktop";
import { createSingleFlight } from "@riziro/storage/work";
import type { CoreTargetManager } from "../targets";

interface LendingPorts {
  targets: Pick<CoreTargetManager, "lendingTo" | "update" | "windowsOf">;
  dialogs: Pick<DesktopRuntime["dialogs"], "showMessage">;
}

/** Rejects when the person does not want it. They are asked for the first request, and can change it in the settings. */
export function createLending({ targets, dialogs }: LendingPorts) {
  const asking = createSingleFlight<boolean>();

  async function ask(targetId: string): Promise<boolean> {
    const [window] = targets.windowsOf(targetId);
    const answer = await dialogs.showMessage({
      kind: "warning",
      title: "使用这台电脑的浏览器和剪贴板",
      text: `允许「${targets.lendingTo(targetId).name}」上的 Agent 使用这台电脑的剪贴板和 Riziro 浏览器吗？\n\n浏览器里已登录的网站，它们也能使用。以后可以在“设置 → 远程连接”里更改。`,
      buttons: ["允许", "不允许"],
      defaultButton: 1,
      cancelButton: 1,
      ...(window && { window }),
    });
    targets.update(targetId, { lendsDesktop: answer === 0 });
    return answer === 0;
  }

  return async (targetId: string): Promise<void> => {
    const isLent = targets.lendingTo(targetId).lendsDesktop ?? (await asking.run(targetId, () => ask(targetId)));
    if (!isLent) throw new Error("用户不允许这个内核使用这台电脑的浏览器和剪贴板");
  };
}
