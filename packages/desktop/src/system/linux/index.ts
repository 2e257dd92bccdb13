/*
 * Gathers the Linux services into one OperatingSystem. Dialogs and clipboard are created first
 * because whyUnavailable asks the same two objects for their reasons; the other services come
 * straight from their modules.
 */
import type { OperatingSystem } from "../operating-system";
import { autostartEntry } from "./autostart";
import { showBadge } from "./badge";
import { createLinuxClipboard } from "./clipboard";
import { defaultApplicationFor } from "./default-application";
import { createLinuxDialogs } from "./dialogs";
import { installLauncher } from "./launcher";
import { openWithDefault, showInFolder } from "./open";
import { secretTool } from "./secret-tool";
import { moveToTrash } from "./trash";
import { showTray } from "./tray";
import { reachesPrograms } from "./x11/connection";
import { pasteText } from "./x11/paste";
import { grabShortcut } from "./x11/shortcuts";

export function createLinux(): OperatingSystem {
  const dialogs = createLinuxDialogs();
  const clipboard = createLinuxClipboard();
  return {
    dialogs,
    clipboard,
    keychain: secretTool,
    openAddress: openWithDefault,
    openPath: openWithDefault,
    showInFolder,
    moveToTrash,
    defaultApplicationFor,
    // Gives an empty list whatever is asked, so callers learn of no program here.
    programsHolding: async () => [],
    loginItem: autostartEntry,
    installLauncher,
    showBadge,
    showTray,
    registerShortcut: grabShortcut,
    pasteText,
    // Undefined means that nothing known stands in the way, and is also the answer for an ability
    // not named here.
    whyUnavailable(ability) {
      if (ability === "file-dialogs") return dialogs.whyUnavailable();
      if (ability === "clipboard" || ability === "clipboard-images") return clipboard.whyUnavailable(ability);
      const needsBus = ability === "tray" || ability === "badge";
      if (needsBus && !process.env["DBUS_SESSION_BUS_ADDRESS"]) return "没有会话总线，桌面收不到托盘图标和角标。";
      // Shortcuts and pasting both work through the X11 modules, so they share one condition but
      // give different reasons.
      if (ability === "global-shortcuts" && !reachesPrograms()) return "这个桌面不让程序登记全局快捷键。";
      if (ability === "paste-text" && !reachesPrograms()) return "这个桌面不让程序向别的程序输入文字。";
      return undefined;
    },
  };
}
