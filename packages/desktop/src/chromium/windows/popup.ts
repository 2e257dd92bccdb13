import { nearest } from "../../areas";
import type { DesktopWindow, Popup, PopupOptions, Rectangle, Windows } from "../../runtime";
import { windowKeeper, type FloatingWindow } from "../../system/floating-windows";

interface Shown {
  readonly window: DesktopWindow;
  /** Undefined where only the browser rules over its windows. */
  readonly floating: FloatingWindow | undefined;
}

export function createPopup(
  windows: Pick<Windows, "open" | "workAreas">,
  { address, place, leavesFocus = false, manner }: PopupOptions,
): Popup {
  let popup: Promise<Shown> | undefined;
  let isShown = false;
  const keeper = windowKeeper();
  const knownWindows = async () => keeper?.browserWindows().catch(() => []) ?? [];

  async function open(isAhead: boolean): Promise<Shown> {
    const inFront = keeper?.windowInFront?.();
    const before = new Set(await knownWindows());
    const workArea = await workAreaAtPointer();
    const bounds = workArea && place(workArea);
    // Without a way to hide it, a quiet window would stay small.
    const isQuiet = (leavesFocus || isAhead) && keeper?.opensAhead === true;
    const window = await windows.open({ address, isPopup: true, isQuiet, ...(bounds && { bounds }) });
    window.on("closed", () => {
      popup = undefined;
      isShown = false;
    });
    // A popup that has crashed would come back as a window like any other.
    window.on("crashed", () => void window.destroy().catch(() => {}));
    const added = (await knownWindows()).find((id) => !before.has(id));
    const float = (id: number) => (leavesFocus ? keeper?.detach(id, inFront) : keeper?.float(id, manner));
    const floating = added === undefined ? undefined : await float(added)?.catch(() => undefined);
    if (window.isClosed) floating?.end();
    else window.on("closed", () => floating?.end());
    return { window, floating };
  }

  const opened = (isAhead = false) =>
    (popup ??= open(isAhead).catch((error: unknown) => {
      popup = undefined;
      throw error;
    }));

  async function workAreaAtPointer(): Promise<Rectangle | undefined> {
    const areas = await windows.workAreas();
    const pointer = await keeper?.pointerPlace().catch(() => undefined);
    return (pointer && nearest(areas, pointer)) ?? areas[0];
  }

  return {
    get isShown() {
      return isShown;
    },
    async prepare() {
      if (!keeper?.opensAhead) return undefined;
      const { window, floating } = await opened(true);
      if (isShown) return window;
      if (floating?.hide) await floating.hide();
      else await window.destroy();
      return floating?.hide && window;
    },
    async show() {
      const isThere = popup !== undefined;
      const wasShown = isShown;
      isShown = true;
      try {
        const { window, floating } = await opened();
        // A popup that leaves the focus where it is may be asked for while it is in sight, and stays where the person
        // has put it.
        if (leavesFocus ? !wasShown : isThere) await floating?.show();
        if (isThere && !(leavesFocus && wasShown)) {
          const workArea = await workAreaAtPointer();
          const moved = workArea && window.setBounds(place(workArea));
          // A popup that leaves the focus where it is is wanted at once, and takes its place meanwhile.
          if (leavesFocus) moved?.catch(() => {});
          else await moved;
        }
        if (!leavesFocus) await window.focus();
        return window;
      } catch (error) {
        isShown = false;
        throw error;
      }
    },
    async hide() {
      if (!popup) return;
      const { window, floating } = await popup;
      isShown = false;
      if (floating?.hide) await floating.hide();
      else await window.destroy();
    },
    // One that is opened ahead is there before the person calls it, and never becomes the window in front.
    mayHaveKeys: !keeper?.opensAhead,
    async letClicksThrough(isLetting) {
      const { floating } = await opened();
      await floating?.letClicksThrough(isLetting);
      return floating !== undefined;
    },
    async close() {
      await (await popup)?.window.destroy();
    },
  };
}
