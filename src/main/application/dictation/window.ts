import type { DesktopRuntime, DesktopWindow, Rectangle } from "@riziro/desktop";
import type { VoiceDictationSettings } from "@riziro/shared/settings";
import { insideOf, placeIn, windowPlaceOf, WIDTH } from "./placement";

const LEAST_HEIGHT = 80;
const MOST_HEIGHT = 540;
/** While it listens and has heard a line at most. */
const USUAL_HEIGHT = 145;

interface DictationWindowPorts {
  desktop: Pick<DesktopRuntime, "windows" | "schemes">;
  savedPlace(): VoiceDictationSettings["windowPosition"];
  savePlace(place: VoiceDictationSettings["windowPosition"]): void;
  /** The window's page is gone, or begins anew. */
  onPageGone(window: DesktopWindow): void;
}

/** The small window that listens. The person goes on working where they are: it never takes the keys. */
export function createDictationWindow(ports: DictationWindowPorts) {
  const { windows, schemes } = ports.desktop;
  /** Where it stands when it is shown. */
  let at: Rectangle = { x: 0, y: 0, width: WIDTH, height: USUAL_HEIGHT };
  let known: DesktopWindow | undefined;
  const popup = windows.createPopup({
    address: `${schemes.addressOf("app", "")}?window=voice-dictation`,
    leavesFocus: true,
    place: (area) => (at = placeIn(area, ports.savedPlace(), USUAL_HEIGHT)),
  });

  function follow(window: DesktopWindow): DesktopWindow {
    if (window === known) return window;
    known = window;
    const gone = () => ports.onPageGone(window);
    window.on("closed", gone);
    window.on("crashed", gone);
    return window;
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
    /** Words that are typed now may go into it. */
    get takesKeys() {
      return popup.isShown && popup.mayHaveKeys;
    },
    show: async () => follow(await popup.show()),
    hide: () => popup.hide(),
    close: () => popup.close(),
    /** The page also asks when the person has moved the window. */
    async resize(window: DesktopWindow, { height: asked, isMoved }: { height: number; isMoved?: boolean }) {
      if (!Number.isFinite(asked)) throw new Error("窗口高度无效");
      const height = Math.round(Math.min(Math.max(asked, LEAST_HEIGHT), MOST_HEIGHT));
      const areas = await windows.workAreas();
      if (isMoved) {
        await window.setBounds({ height });
        at = { ...window.state.normalBounds, height };
        const place = windowPlaceOf(at, areas);
        if (place) ports.savePlace(place);
      } else {
        const { y } = at;
        at = insideOf(areas, { ...at, height });
        await window.setBounds(at.y === y ? { height } : { height, y: at.y });
      }
    },
  };
}
