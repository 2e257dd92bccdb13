import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { nameSome } from "@riziro/shared";

const ENDS = {
  restart: { deed: "重启会中断", buttons: ["中断并重启", "稍后重启"] },
  quit: { deed: "退出 Riziro 会中断", buttons: ["中断并退出", "继续工作"] },
  window: { deed: "关闭这个窗口会中断", buttons: ["中断并关闭", "继续工作"] },
  "last-window": { deed: "关闭最后一个窗口会退出 Riziro，并中断", buttons: ["中断并退出", "继续工作"] },
} as const;

const afterQuit = (standby: readonly string[]) => `退出后，这些也不再工作，直到再次打开 Riziro：${nameSome(standby)}。`;

/** Names what the end of the application would break off, and asks the person. Throws where nobody can be asked. */
export async function askToStop(
  { dialogs, whyUnavailable }: Pick<DesktopRuntime, "dialogs" | "whyUnavailable">,
  end: keyof typeof ENDS,
  work: readonly string[],
  window?: DesktopWindow,
  standby: readonly string[] = [],
): Promise<boolean> {
  if (work.length === 0) return true;
  const { deed, buttons } = ENDS[end];
  const named = nameSome(work);
  if (whyUnavailable("file-dialogs")) throw new Error(`${deed}${named}。请等它们结束，或先停止它们。`);
  const answer = await dialogs.showMessage({
    ...(window && { window }),
    kind: "warning",
    title: "还有工作正在进行",
    text: `${deed}${named}。已经完成的部分会保留，没有保存的内容会丢失。${standby.length > 0 ? `\n\n${afterQuit(standby)}` : ""}`,
    buttons: [...buttons],
    defaultButton: 1,
    // Who wants to leave must be able to.
    unshownButton: end === "restart" ? 1 : 0,
  });
  return answer === 0;
}

interface Ending {
  work: readonly string[];
  /** What nobody works on now, and what will not happen any more either. Empty when the person knows. */
  standby: readonly string[];
  /** Nearly everybody has some. They are named last, and who wants to hear no more of them still hears of the others. */
  reminders: readonly string[];
  dismiss(what: "quitReminderDismissed" | "quitWithRemindersDismissed"): void;
}

/** Before the person ends the application. */
export async function askToQuit(
  desktop: Parameters<typeof askToStop>[0],
  end: "quit" | "last-window",
  { work, standby, reminders, dismiss }: Ending,
  window?: DesktopWindow,
): Promise<boolean> {
  const waiting = [...standby, ...reminders];
  if (work.length > 0 || waiting.length === 0) return askToStop(desktop, end, work, window, waiting);
  const answer = await desktop.dialogs.showMessage({
    ...(window && { window }),
    kind: "info",
    title: "退出 Riziro？",
    text: afterQuit(waiting),
    buttons: ["退出", "退出，以后不再提醒", "继续运行"],
    unshownButton: 0,
  });
  if (answer === 1) dismiss(standby.length > 0 ? "quitReminderDismissed" : "quitWithRemindersDismissed");
  return answer !== 2;
}
