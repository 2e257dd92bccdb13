import { desktopAPI } from "../../lib/desktop-api";

/** Ends a shell with all that runs in it, because its tab is gone. */
export function endTerminal(terminalId: string): void {
  desktopAPI.killTerminal(terminalId).catch((error: unknown) => console.error("[终端] 没能结束:", error));
}
