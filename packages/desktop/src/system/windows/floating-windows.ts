/*
 * Finds the visible windows of our own browsers and changes how they float, take clicks and appear
 * on the taskbar. The calls go straight to user32 in this process; only the removal of a taskbar
 * button is told to the desk module. float and detach both prepare a window first and then return
 * a FloatingWindow that keeps acting on the same handle.
 */
import { isOwnBrowser } from "../../own-browser";
import { commandLineOf } from "../../processes";
import { systemFunctions } from "../../processes/windows/library";
import type { FloatingWindow, WindowKeeper } from "../floating-windows";
import { tell } from "./desk";

const user = systemFunctions("user32.dll", {
  FindWindowExW: "uintptr_t FindWindowExW(uintptr_t, uintptr_t, str16, str16)",
  GetCursorPos: "int GetCursorPos(void *)",
  GetForegroundWindow: "uintptr_t GetForegroundWindow()",
  GetWindowLongPtrW: "intptr_t GetWindowLongPtrW(uintptr_t, int)",
  GetWindowThreadProcessId: "uint32_t GetWindowThreadProcessId(uintptr_t, void *)",
  IsWindowVisible: "int IsWindowVisible(uintptr_t)",
  SetForegroundWindow: "int SetForegroundWindow(uintptr_t)",
  SetLayeredWindowAttributes: "int SetLayeredWindowAttributes(uintptr_t, uint32_t, uint8_t, uint32_t)",
  SetWindowLongPtrW: "intptr_t SetWindowLongPtrW(uintptr_t, int, intptr_t)",
  SetWindowPos: "int SetWindowPos(uintptr_t, intptr_t, int, int, int, int, uint32_t)",
});

/**
 * The flags below are bits of the one value that is read and written at this index.
 */
const MANNER = -20;
const [LETS_CLICKS_THROUGH, IS_TOOL, IS_LISTED, HAS_LAYERS, TAKES_NO_KEYS] = [0x20, 0x80, 0x40000, 0x80000, 0x8000000];
const ABOVE_ALL = -1;
/** Place, size and focus stay, and nobody waits for a browser that is busy. */
const ONLY_ORDER = 0x1 | 0x2 | 0x10 | 0x4000;
/** What Chromium calls the class of its windows. */
const BROWSER_CLASS = "Chrome_WidgetWin_1";

/**
 * The window class is shared by every Chromium program, so the command line of the owning process
 * decides.
 */
function isOurs(window: number): boolean {
  const owner = Buffer.alloc(4);
  user.GetWindowThreadProcessId(window, owner);
  return isOwnBrowser(commandLineOf(owner.readUInt32LE()));
}

function change(window: number, { adds = 0, removes = 0 }): void {
  // Removal comes before adding, so a bit named in both ends up set. From 0x40100, removing
  // 0x40000 and adding 0x80 leaves 0x180.
  user.SetWindowLongPtrW(window, MANNER, (user.GetWindowLongPtrW(window, MANNER) & ~removes) | adds);
}

/** Its button would go only when the window is hidden and comes again, and then the browser would have lost the keys. */
function takeOffTaskbar(window: number, adds = 0): void {
  change(window, { adds: IS_TOOL | adds, removes: IS_LISTED });
  tell({ kind: "unlisted", window });
}

function floating(window: number, isAbove: boolean): FloatingWindow {
  // For an ordinary window this does nothing, so show leaves its place in the order alone too.
  const raise = () => void (isAbove && user.SetWindowPos(window, ABOVE_ALL, 0, 0, 0, 0, ONLY_ORDER));
  raise();
  return {
    show: async () => raise(),
    async letClicksThrough(isLetting) {
      const both = LETS_CLICKS_THROUGH | HAS_LAYERS;
      change(window, isLetting ? { adds: both } : { removes: both });
      const [whole, byAlpha] = [255, 2];
      // A window that has just become layered is not drawn until its opacity is set; 255 keeps it
      // fully opaque.
      if (isLetting) user.SetLayeredWindowAttributes(window, 0, whole, byAlpha);
    },
    end() {},
  };
}

export const windowsOfWindows: WindowKeeper = {
  // A browser's window that others have hidden may not draw itself any more.
  opensAhead: false,

  async browserWindows() {
    const found: number[] = [];
    // Each search starts after the window found last. The 0 passed first means the beginning, and
    // a 0 returned ends the loop.
    for (let window = 0; (window = user.FindWindowExW(0, window, BROWSER_CLASS, null));) {
      if (user.IsWindowVisible(window) && isOurs(window)) found.push(window);
    }
    return found;
  },

  async float(window, { isOrdinary = false, isListed = false } = {}) {
    if (!isListed) takeOffTaskbar(window);
    return floating(window, !isOrdinary);
  },

  windowInFront: () => user.GetForegroundWindow(),

  async detach(window, inFront) {
    takeOffTaskbar(window, TAKES_NO_KEYS);
    // Focus goes back only after the window has been told to take no keys. A missing or zero
    // handle is skipped.
    if (inFront) user.SetForegroundWindow(inFront);
    return floating(window, true);
  },

  async pointerPlace() {
    const place = Buffer.alloc(8);
    user.GetCursorPos(place);
    // Read as signed, since a screen to the left of or above the main one has negative
    // coordinates.
    return { x: place.readInt32LE(0), y: place.readInt32LE(4) };
  },
};
