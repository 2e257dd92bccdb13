import type { DesktopRuntime, DesktopWindow, Rectangle } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import type { QuickTask } from "@riziro/shared/messages";

const [WIDTH, HEIGHT] = [640, 168];

interface QuickTaskPorts {
  desktop: Pick<DesktopRuntime, "windows" | "schemes" | "messages">;
  /** Resolves with the main window, in front. */
  showMainWindow(): Promise<DesktopWindow | undefined>;
}

/** The small window for a sentence from anywhere. What is written there becomes a session of the main window. */
export function createQuickTask({ desktop, showMainWindow }: QuickTaskPorts) {
  const { windows, schemes, messages } = desktop;
  const popup = windows.createPopup({
    address: `${schemes.addressOf("app", "")}?window=quick-task`,
    place: placeInWorkArea,
  });

  messages.handle("quick-task:hide", () => popup.hide());
  messages.handle("quick-task:submit", async (_, given) => {
    const task = checked(given);
    const window = await showMainWindow();
    if (!window) throw new Error("主窗口没有打开");
    window.send("quick-task:open-session", task);
  });

  return {
    /** The key that calls it up also sends it away. */
    async toggle(): Promise<void> {
      if (popup.isShown) return popup.hide();
      (await popup.show()).send("quick-task:focus");
    },
    /** Opens it ahead where nobody sees that: who calls it types at once. */
    prepare: async () => void (await popup.prepare()),
    close: () => popup.close(),
  };
}

export function placeInWorkArea({ x, y, width, height }: Rectangle): Rectangle {
  return { x: Math.round(x + (width - WIDTH) / 2), y: Math.round(y + height * 0.25), width: WIDTH, height: HEIGHT };
}

function checked({ mode, text, files }: QuickTask): QuickTask {
  if ((mode !== "chat" && mode !== "agent") || typeof text !== "string") throw new Error("快速任务内容无效");
  const isFile = (file: unknown) =>
    isRecord(file) && [file["filename"], file["mediaType"], file["data"]].every((part) => typeof part === "string");
  return { mode, text, files: Array.isArray(files) ? files.filter(isFile) : [] };
}
