import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";

const MOST_NAMED = 4;

/** Names what a restart would break off, and asks the person. Where nobody can be asked, the update waits. */
export async function askToStop(
  { dialogs, whyUnavailable }: Pick<DesktopRuntime, "dialogs" | "whyUnavailable">,
  window: DesktopWindow,
  work: readonly string[],
): Promise<boolean> {
  if (work.length === 0) return true;
  const named = work.slice(0, MOST_NAMED).join("、") + (work.length > MOST_NAMED ? `等 ${work.length} 项` : "");
  if (whyUnavailable("file-dialogs")) throw new Error(`重启会中断${named}。请等它们结束，或先停止它们。`);
  const answer = await dialogs.showMessage({
    window,
    kind: "warning",
    title: "还有工作正在进行",
    text: `重启会中断${named}。已经完成的部分会保留。`,
    buttons: ["中断并重启", "稍后重启"],
    defaultButton: 1,
  });
  return answer === 0;
}
