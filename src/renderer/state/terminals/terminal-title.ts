import type { TabRecord } from "../tabs/tab-record";

/** The second terminal of a session is "终端 2". */
export function newTerminalTitle(tabs: readonly TabRecord[], sessionId: string): string {
  const isTaken = (title: string) => tabs.some((tab) => tab.sessionId === sessionId && tab.title === title);
  let title = "终端";
  for (let number = 2; isTaken(title); number++) title = `终端 ${number}`;
  return title;
}
