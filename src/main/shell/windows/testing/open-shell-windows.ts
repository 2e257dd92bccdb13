/** The main window on a desktop in memory. */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { createShellWindows } from "../index";

/**
 * Gives tests a main window whose page has loaded. No place is saved, so nothing of an earlier run
 * shapes the window.
 */
export async function openShellWindows() {
  const desktop = createMemoryDesktop();
  const { mainWindow } = createShellWindows({
    desktop,
    isPackaged: true,
    dataDir: "~/.riziro",
    isQuitting: () => false,
    isEnding: () => false,
    savedPlace: () => undefined,
    savePlace: () => {},
    savedPlanningPlace: () => undefined,
    savePlanningPlace: () => {},
    shareCore: () => {},
    coreTargets: () => ({
      currentId: "local",
      generation: 0,
      targets: [{ id: "local", name: "Desktop", kind: "local", status: "connected", executionOwner: "legacy" }],
    }),
    recordEvent: () => {},
  });
  await mainWindow.show();
  const main = desktop.windows.all()[0]!;
  // `show` does not wait for the page. The event must still lie ahead when this listener is added,
  // or the promise would never resolve.
  await new Promise<void>((loaded) => main.on("loaded", loaded));
  return { desktop, main };
}
