/*
 * Turns the work in progress into one warning, worded for the way the application ends, and the
 * pressed button into a yes or no.
 */
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";

const MOST_NAMED = 4;

/**
 * The order of the buttons matters: the first agrees to the end, the second keeps working and is
 * the default.
 */
const ENDS = {
  restart: { deed: "重启会中断", buttons: ["中断并重启", "稍后重启"] },
  quit: { deed: "退出 Riziro 会中断", buttons: ["中断并退出", "继续工作"] },
  "last-window": { deed: "关闭最后一个窗口会退出 Riziro，并中断", buttons: ["中断并退出", "继续工作"] },
} as const;

/** Names what the end of the application would break off, and asks the person. Throws where nobody can be asked. */
export async function askToStop(
  { dialogs, whyUnavailable }: Pick<DesktopRuntime, "dialogs" | "whyUnavailable">,
  end: keyof typeof ENDS,
  work: readonly string[],
  window?: DesktopWindow,
): Promise<boolean> {
  if (work.length === 0) return true;
  const { deed, buttons } = ENDS[end];
  // Five items give four names and "等 5 项": the number counts all of them, not the rest.
  const named = work.slice(0, MOST_NAMED).join("、") + (work.length > MOST_NAMED ? `等 ${work.length} 项` : "");
  if (whyUnavailable("file-dialogs")) throw new Error(`${deed}${named}。请等它们结束，或先停止它们。`);
  const answer = await dialogs.showMessage({
    ...(window && { window }),
    kind: "warning",
    title: "还有工作正在进行",
    text: `${deed}${named}。已经完成的部分会保留。`,
    buttons: [...buttons],
    defaultButton: 1,
  });
  return answer === 0;
}
