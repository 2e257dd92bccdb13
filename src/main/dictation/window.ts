import type { DesktopRuntime, DesktopWindow, Rectangle } from "@riziro/desktop";
import type { VoiceDictationSettings } from "@riziro/shared/settings";
import { placeIn, placeOf } from "./placement";

const LEAST_HEIGHT = 120;
const MOST_HEIGHT = 540;

export interface DictationWindowPorts {
  desktop: Pick<DesktopRuntime, "windows" | "schemes">;
  savedPlace(): VoiceDictationSettings["windowPosition"];
  savePlace(place: VoiceDictationSettings["windowPosition"]): void;
  /** Its page is gone, or begins anew. */
  onPageGone(window: DesktopWindow): void;
}

/** The small window that listens. The person goes on working where they are: it never takes the keys. */
export function createDictationWindow(ports: DictationWindowPorts) {
  const { windows, schemes } = ports.desktop;
  let placed: Rectangle | undefined;
  let known: DesktopWindow | undefined;
  const popup = windows.createPopup({
    address: `${schemes.addressOf("app", "")}?window=voice-dictation`,
    leavesFocus: true,
    place: (area) => (placed = placeIn(area, ports.savedPlace())),
  });

  function follow(window: DesktopWindow): DesktopWindow {
    if (window === known) return window;
    known = window;
    const gone = () => ports.onPageGone(window);
    window.on("closed", gone);
    window.on("crashed", gone);
    return window;
  }

  /** Only where the person has moved it to is worth remembering. */
  async function keepPlace(window: DesktopWindow): Promise<void> {
    const { x, y, width, height } = window.state.normalBounds;
    if (!placed || (Math.abs(x - placed.x) < 2 && Math.abs(y - placed.y) < 2)) return;
    placed = { x, y, width, height };
    const place = placeOf(placed, await windows.workAreas());
    if (place) ports.savePlace(place);
  }

  return {
    get isShown() {
      return popup.isShown;
    },
    /** Opened and hidden, it begins to listen as soon as it is told. */
    get waiting() {
      return known?.isClosed ? undefined : known;
    },
    isOf: (window: DesktopWindow) => window === known,
    /** Opens it ahead where nobody sees that, so that it is there at once when it is called. */
    async prepare(): Promise<void> {
      const window = await popup.prepare();
      if (window) follow(window);
    },
    show: async () => follow(await popup.show()),
    hide: () => popup.hide(),
    close: () => popup.close(),
    async resize(window: DesktopWindow, height: number): Promise<void> {
      if (!Number.isFinite(height)) throw new Error("窗口高度无效");
      await window.setBounds({ height: Math.round(Math.min(Math.max(height, LEAST_HEIGHT), MOST_HEIGHT)) });
      await keepPlace(window);
    },
  };
}
