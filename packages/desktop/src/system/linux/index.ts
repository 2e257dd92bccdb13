import type { Platform } from "../platform";
import { autostartEntry } from "./autostart";
import { createLinuxClipboard } from "./clipboard";
import { defaultApplicationFor } from "./default-application";
import { createLinuxDialogs } from "./dialogs";
import { openWithDefault, showInFolder } from "./open";
import { secretTool } from "./secret-tool";
import { moveToTrash } from "./trash";

export function createLinux(): Platform {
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
    programsHolding: async () => [],
    loginItem: autostartEntry,
    whyUnavailable(ability) {
      if (ability === "file-dialogs") return dialogs.whyUnavailable();
      if (ability === "clipboard" || ability === "clipboard-images") return clipboard.whyUnavailable(ability);
      return undefined;
    },
  };
}
