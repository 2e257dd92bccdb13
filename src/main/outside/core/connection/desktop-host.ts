import { messageOf } from "@riziro/shared";
import type { CoreLine } from "./line";

/** Tells the Core for which sessions this desktop lends its clipboard, browser and previews: those that it writes to. */
export function createDesktopHost(command: CoreLine["command"]) {
  const sessionIds = new Set<string>();
  return {
    /** On every new line. */
    async register(): Promise<void> {
      await command({ type: "register_desktop_host", sessionIds: [...sessionIds] }).catch((error: unknown) => {
        if (!isUnknown(error)) console.error("[Core] 桌面宿主重连注册失败:", error);
      });
    },
    /** Before each of its turns: another desktop may have written to it meanwhile. */
    async bind(sessionId: string): Promise<void> {
      await command({ type: "bind_desktop_host", sessionId }).catch((error: unknown) => {
        if (!isUnknown(error)) throw error;
      });
      sessionIds.add(sessionId);
    },
  };
}

/** An older Core does without. */
const isUnknown = (error: unknown) => messageOf(error).includes("unsupported command");
