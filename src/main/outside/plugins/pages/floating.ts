/** Small windows with one page of a plugin each, which that page opens and moves itself. */
import { movedInto, type DesktopRuntime, type DesktopWindow, type Popup, type Rectangle } from "@riziro/desktop";
import type { PluginBounds, PluginFloatingState, PluginPageContribution } from "@riziro/shared/plugins";
import { PluginHostError } from "../operations/plugin-host-error";

/**
 * In pixels, the least side that fitIntoDisplays gives a window, and the default for minWidth and
 * minHeight.
 */
const SMALLEST = 48;
/** Between a new window and the corner of its display. */
const MARGIN = 24;

/**
 * Outlives its window: after a close the record stays with its popup and place, and the next show
 * can put another window where the last one was.
 */
interface FloatingPage {
  readonly pluginId: string;
  readonly popup: Popup;
  window?: DesktopWindow;
  /** Where the person or the page has put it, also after it was closed. */
  place?: Rectangle;
}

export type FloatingPages = ReturnType<typeof createFloatingPages>;

interface FloatingPorts extends Pick<DesktopRuntime, "windows" | "schemes"> {
  /** Links that lead out are the person's to follow. */
  openLinksOf(window: DesktopWindow): void;
}

const keyOf = (pluginId: string, pageId: string) => `${pluginId}:${pageId}`;

/**
 * The map holds one record for each page that was shown. Only show adds to it and only endPlugin
 * removes, so hide, close and isVisible do nothing or say false for a page without a record.
 */
export function createFloatingPages({ windows, schemes, openLinksOf }: FloatingPorts) {
  const pages = new Map<string, FloatingPage>();
  const find = (pluginId: string, pageId: string) => pages.get(keyOf(pluginId, pageId));

  function pageOf(pluginId: string, page: PluginPageContribution): FloatingPage {
    const key = keyOf(pluginId, page.id);
    // A known record is returned as it is, even if the page passed in has other options by now.
    // They take effect only after endPlugin has dropped the record.
    const known = pages.get(key);
    if (known) return known;
    const {
      width = 320,
      height = 240,
      minWidth = SMALLEST,
      minHeight = SMALLEST,
      ...options
    } = page.floatingWindow ?? {};
    const { maxWidth = 1920, maxHeight = 1920, frame = false, resizable = true, movable = true } = options;
    const size = { width, height };
    const wanted = new URLSearchParams({
      window: "plugin-page",
      surface: "floating",
      plugin: pluginId,
      page: page.id,
      title: page.title,
      ...(frame && { frame: "system" }),
      ...(!movable && { moves: "no" }),
    });
    // The place callback refers to this constant, so it may run only after the assignment, not
    // while createPopup is still at work.
    const floating: FloatingPage = {
      pluginId,
      popup: windows.createPopup({
        address: `${schemes.addressOf("app", "")}?${wanted}`,
        // A remembered place wins over the corner, which serves only a page that has not been
        // moved yet.
        place: (area) => floating.place ?? cornerOf(area, size),
        leavesFocus: options.focusable === false,
        manner: {
          hasFrame: frame,
          isOrdinary: options.alwaysOnTop === false,
          isListed: options.skipTaskbar === false,
          isOnEveryDesktop: options.visibleOnAllWorkspaces === true,
          sizes: resizable
            ? { smallest: { width: minWidth, height: minHeight }, largest: { width: maxWidth, height: maxHeight } }
            : { smallest: size, largest: size },
        },
      }),
    };
    pages.set(key, floating);
    return floating;
  }

  async function show(pluginId: string, page: PluginPageContribution): Promise<PluginFloatingState> {
    const floating = pageOf(pluginId, page);
    const { popup } = floating;
    // A display may have gone since.
    if (floating.place) floating.place = fitIntoDisplays(floating.place, await windows.workAreas());
    const window = await popup.show();
    // The plugin was switched off meanwhile, or has another version.
    if (find(pluginId, page.id) !== floating) {
      await popup.close();
      throw new PluginHostError("PLUGIN_PAGE_CLOSED", "悬浮窗口已关闭");
    }
    // Showing the same window again must not add a second listener. A new window, as after a
    // close, needs its listeners and its click-through set afresh.
    if (floating.window !== window) {
      floating.window = window;
      openLinksOf(window);
      window.on("changed", () => (floating.place = window.state.normalBounds));
      if (page.floatingWindow?.clickThrough) await popup.letClicksThrough(true);
    }
    return { visible: true, bounds: boundsOf(window) };
  }

  // For operations that need a live window: throws if the page was never shown or its window has
  // closed, where bounds answers null.
  const openWindow = (pluginId: string, pageId: string): FloatingPage & { window: DesktopWindow } => {
    const floating = find(pluginId, pageId);
    if (!floating?.window || floating.window.isClosed) {
      throw new PluginHostError("PLUGIN_INVALID_ARGUMENT", "悬浮窗口尚未打开");
    }
    return floating as FloatingPage & { window: DesktopWindow };
  };

  return {
    show,
    hide: async (pluginId: string, pageId: string) => find(pluginId, pageId)?.popup.hide(),
    close: async (pluginId: string, pageId: string) => find(pluginId, pageId)?.popup.close(),
    isVisible: (pluginId: string, pageId: string) => find(pluginId, pageId)?.popup.isShown ?? false,

    /** Null while there is no such window. */
    bounds(pluginId: string, pageId: string): PluginBounds | null {
      const window = find(pluginId, pageId)?.window;
      return window && !window.isClosed ? boundsOf(window) : null;
    },
    async move(pluginId: string, pageId: string, to: { x?: number; y?: number }): Promise<PluginBounds> {
      const { window } = openWindow(pluginId, pageId);
      // Coordinates that are left out keep their present value: { x: 100 } moves sideways only.
      // The page gets back the fitted bounds, which can differ from what it asked for.
      const bounds = fitIntoDisplays({ ...boundsOf(window), ...to }, await windows.workAreas());
      await window.setBounds(bounds);
      return bounds;
    },
    async letClicksThrough(pluginId: string, pageId: string, isLetting: boolean): Promise<void> {
      if (await openWindow(pluginId, pageId).popup.letClicksThrough(isLetting)) return;
      throw new PluginHostError("PLUGIN_OPERATION_NOT_SUPPORTED", "这个系统的窗口不能让点击穿过");
    },

    /** The plugin is gone, or may do nothing any more. Its next version can want other windows. */
    endPlugin(pluginId: string): void {
      for (const [key, floating] of pages) {
        if (floating.pluginId !== pluginId) continue;
        // Removed before closing, so that a show still waiting for its window finds its record
        // gone, closes the popup and reports PLUGIN_PAGE_CLOSED. Deleting from a Map during its
        // own iteration is allowed.
        pages.delete(key);
        floating.popup.close().catch(() => {}); // It has closed by itself.
      }
    },
  };
}

/**
 * A copy, so that changing the result leaves the window's own state alone.
 */
const boundsOf = ({ state }: DesktopWindow): Rectangle => ({ ...state.normalBounds });

/**
 * On a display of 1920 by 1040 at 0, 0 a window of 320 by 240 goes to x 1576 and y 776, which is
 * 24 from the right and the bottom.
 */
const cornerOf = ({ x, y, width, height }: Rectangle, size: Pick<Rectangle, "width" | "height">): Rectangle =>
  fitIntoDisplays({ ...size, x: x + width - size.width - MARGIN, y: y + height - size.height - MARGIN }, [
    { x, y, width, height },
  ]);

/** The same place, inside the display on which most of it lies. */
function fitIntoDisplays(wanted: Rectangle, workAreas: readonly Rectangle[]): Rectangle {
  const size = { width: atLeast(Math.round(wanted.width)), height: atLeast(Math.round(wanted.height)) };
  // The shared surface, zero if the two miss each other in either direction. A window 320 wide at
  // x 1800 shares 120 with a display from 0 to 1920 and 200 with its right neighbour, so at equal
  // heights the neighbour gets it.
  const seen = (area: Rectangle) =>
    overlap(wanted.x, size.width, area.x, area.width) * overlap(wanted.y, size.height, area.y, area.height);
  // Sorting is stable and works on a copy: if no display shares anything with the window, the
  // first in the list is taken.
  const [area] = workAreas.toSorted((one, other) => seen(other) - seen(one));
  // With no display known, the size is kept and the window goes to the origin.
  if (!area) return { x: 0, y: 0, ...size };
  // Never wider than the display, except that one narrower than 48 still gets a window of 48. The
  // size has to be settled before movedInto, which places the window by it.
  const width = Math.min(size.width, atLeast(area.width));
  const height = Math.min(size.height, atLeast(area.height));
  const { x, y } = movedInto(area, { ...wanted, width, height });
  return { x: Math.round(x), y: Math.round(y), width, height };
}

const atLeast = (length: number) => Math.max(SMALLEST, length);
const overlap = (start: number, length: number, otherStart: number, otherLength: number) =>
  Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart));
