/** The main window on a desktop in memory. */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import { createShellWindows } from "../index";

/**
 * Having no `startup`, it counts as settled in windowCoreOf, and having no coreId, its sessions
 * are keyed by target, as in `local:chat:a`.
 */
const desktopAlone: CoreTargetSnapshot = {
  currentId: "local",
  generation: 0,
  targets: [{ id: "local", name: "Desktop", kind: "local", status: "connected", executionOwner: "legacy" }],
};

/** `coreTargets` says with what a window works, by its id. */
export async function openShellWindows(coreTargets: (windowId: string) => CoreTargetSnapshot = () => desktopAlone) {
  const desktop = createMemoryDesktop();
  const { mainWindow } = createShellWindows({
    desktop,
    isPackaged: true,
    dataDir: "~/.riziro",
    isQuitting: () => false,
    isEnding: () => false,
    // No place is found or kept, so no earlier run shapes the window.
    savedPlace: () => undefined,
    savePlace: () => {},
    savedPlanningPlace: () => undefined,
    savePlanningPlace: () => {},
    shareCore: () => {},
    coreTargets,
    recordEvent: () => {},
  });
  await mainWindow.show();
  const main = desktop.windows.all()[0]!;
  // Settles only on a loaded event that comes after show() has resolved, so the caller gets a
  // window whose page is there.
  await new Promise<void>((loaded) => main.on("loaded", loaded));
  return { desktop, main };
}
