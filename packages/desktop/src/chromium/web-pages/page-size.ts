import type { DevToolsSession } from "../../devtools";

export interface PagePlace {
  width: number;
  height: number;
  /** Pixels of the screen for each of the page's. */
  density: number;
  /** Of the whole screen. Sites ask for it, and take a small one for a telephone. */
  screenWidth: number;
  screenHeight: number;
}

interface Press {
  x: number;
  y: number;
  modifiers: number;
}

export interface PageSize {
  place(place: PagePlace): Promise<void>;
  setZoom(factor: number): Promise<void>;
  readonly zoom: number;
  /** Where in the page a button was pressed last, by whomever. */
  readonly pressed: Press;
  /** Takes places in the page's own pixels. */
  readonly devtools: DevToolsSession;
}

/**
 * Pictures of a page have the density that its browser was started with. So the page is drawn larger or smaller by as much
 * as the screen's density and the person's zoom ask for, and believes in the density that comes of it.
 */
export function createPageSize(devtools: DevToolsSession, browserDensity: number): PageSize {
  let current: PagePlace = {
    width: 1280,
    height: 800,
    density: browserDensity,
    screenWidth: 1920,
    screenHeight: 1080,
  };
  let zoom = 1;
  let pressed: Press = { x: 0, y: 0, modifiers: 0 };
  const scale = () => (current.density * zoom) / browserDensity;

  async function apply(): Promise<void> {
    const { width, height, density, screenWidth, screenHeight } = current;
    const drawn = density / browserDensity;
    await Promise.all([
      devtools.send("Emulation.setDeviceMetricsOverride", {
        width: Math.ceil(width / zoom),
        height: Math.ceil(height / zoom),
        screenWidth,
        screenHeight,
        deviceScaleFactor: density * zoom,
        scale: scale(),
        mobile: false,
        dontSetVisibleSize: true,
      }),
      devtools.send("Emulation.setVisibleSize", {
        width: Math.ceil(width * drawn),
        height: Math.ceil(height * drawn),
      }),
    ]);
  }

  const placed = (name: string, parameters: unknown) => {
    if (name !== "Input.dispatchMouseEvent" && name !== "Input.dispatchDragEvent") return parameters;
    const event = parameters as { type: string; x: number; y: number; deltaX?: number; deltaY?: number };
    if (event.type === "mousePressed") pressed = { modifiers: 0, ...event };
    const [x, y] = [event.x * scale(), event.y * scale()];
    if (event.deltaY === undefined) return { ...event, x, y };
    return { ...event, x, y, deltaX: (event.deltaX ?? 0) * scale(), deltaY: event.deltaY * scale() };
  };

  return {
    async place(place) {
      current = place;
      await apply();
    },
    async setZoom(factor) {
      zoom = factor;
      await apply();
    },
    get zoom() {
      return zoom;
    },
    get pressed() {
      return pressed;
    },
    devtools: {
      send: (name, ...parameters) => devtools.send(name, ...([placed(name, parameters[0])] as typeof parameters)),
      tell: (name, ...parameters) => devtools.tell(name, ...([placed(name, parameters[0])] as typeof parameters)),
    },
  };
}
