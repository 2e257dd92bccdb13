import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { VoiceDictationSettings } from "@riziro/shared/settings";
import { placeIn, placeOf } from "./placement";

const LEAST_HEIGHT = 80;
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
  let height = 220;
  let known: DesktopWindow | undefined;
  const popup = windows.createPopup({
    address: `${schemes.addressOf("app", "")}?window=voice-dictation`,
    leavesFocus: true,
    place: (area) => ({ ...placeIn(area, ports.savedPlace()), height }),
  });

  function follow(window: DesktopWindow): DesktopWindow {
    if (window === known) return window;
    known = window;
    const gone = () => ports.onPageGone(window);
    window.on("closed", gone);
    window.on("crashed", gone);
    return window;
  }

  async function keepPlace(window: DesktopWindow): Promise<void> {
    const place = placeOf(window.state.normalBounds, await windows.workAreas());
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
    /** Its page asks once more for the height that it has when the person has moved it. */
    async resize(window: DesktopWindow, asked: number): Promise<void> {
      if (!Number.isFinite(asked)) throw new Error("窗口高度无效");
      const before = height;
      height = Math.round(Math.min(Math.max(asked, LEAST_HEIGHT), MOST_HEIGHT));
      await window.setBounds({ height });
      if (height === before) await keepPlace(window);
    },
  };
}
