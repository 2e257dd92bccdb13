import { standalone } from "@riziro/shared";
import type { ViewState } from "@riziro/shared/charts";
import type { VisualizationFrameIdentity } from "./frame-messages";
import type { PageLook } from "./page-look";

interface RiziroVisualization {
  getState(): ViewState;
  setState(state: ViewState): void;
  selectObject(id: string): void;
}

/**
 * Runs in the frame before anything of the visualization. Whatever it is made to send is checked by the window, so nothing
 * here has to be safe from the visualization.
 */
export const runFrameBridge = standalone(function runFrameBridge(
  identity: VisualizationFrameIdentity,
  firstLook: PageLook,
  validate: (state: unknown) => ViewState,
): void {
  let state: ViewState = {};
  let height = 0;
  const tell = (type: string, fields: object = {}) => parent.postMessage({ ...identity, type, ...fields }, "*");
  const copy = (value: ViewState) => JSON.parse(JSON.stringify(value)) as ViewState;
  const fail = (reason: unknown) => {
    const words = reason instanceof Error ? reason.message : String(reason);
    tell("error", { message: `脚本出错：${words}`.slice(0, 2000) });
  };

  const look = new CSSStyleSheet();
  document.adoptedStyleSheets.push(look);
  function wear({ theme, fontFamily }: PageLook) {
    const values = Object.entries({ ...theme, "--riziro-font": fontFamily || "initial" });
    // `:where` lets the page's own styles come first.
    look.replaceSync(`:where(html){${values.map(([name, value]) => `${name}:${value}`).join(";")}}`);
  }
  wear(firstLook);

  const riziroVisualization: Readonly<RiziroVisualization> = Object.freeze({
    getState: () => copy(state),
    setState(value: ViewState) {
      state = validate(value);
      tell("state", { state });
    },
    selectObject: (objectId: string) => tell("selection", { objectId: String(objectId) }),
  });
  Object.defineProperty(window, "riziroVisualization", { value: riziroVisualization });

  addEventListener("message", ({ source, data }: MessageEvent<Record<string, unknown> | undefined>) => {
    const isOurs = source === parent && data?.token === identity.token && data.generation === identity.generation;
    if (!isOurs) return;
    if (data.type === "state") {
      state = data.state as ViewState;
      dispatchEvent(new CustomEvent("stateUpdated", { detail: copy(state) }));
    } else if (data.type === "theme") {
      wear(data as unknown as PageLook);
    }
  });
  addEventListener("error", ({ error, message }: ErrorEvent) => {
    // Browsers report this one when a size changes twice in a frame. Nothing is wrong then.
    if (!message.startsWith("ResizeObserver loop")) fail(error ?? message);
  });
  addEventListener("unhandledrejection", ({ reason }) => fail(reason));
  const kinds = { keydown: "keyboard", pointerdown: "pointer", selectionchange: "selection", wheel: "wheel" };
  for (const [event, kind] of Object.entries(kinds)) {
    document.addEventListener(event, () => tell("interaction", { kind }), { capture: true, passive: true });
  }

  /** Of what is as high as its frame, whatever that is. */
  const windowHeight = 600;
  /** How far down there is something that adds nothing to the height of the page. */
  function reachOutsideFlow(): number {
    const reaches = [...document.body.querySelectorAll<HTMLElement>("*")].map((element) => {
      const { position, visibility } = getComputedStyle(element);
      if (visibility !== "visible" || (position !== "absolute" && position !== "fixed")) return 0;
      const { top, bottom, height } = element.getBoundingClientRect();
      const isInWindow = position === "fixed" || element.offsetParent === document.body;
      if (isInWindow && top <= 0 && height >= innerHeight) return windowHeight;
      return position === "fixed" || height === 0 ? 0 : Math.min(bottom, document.documentElement.scrollHeight);
    });
    return Math.max(0, ...reaches);
  }
  const naturalHeight = () => {
    const { body, documentElement: root } = document;
    const inFlow = Math.max(root.getBoundingClientRect().height, body.scrollHeight);
    return Math.ceil(root.scrollHeight > inFlow ? Math.max(inFlow, reachOutsideFlow()) : inFlow);
  };
  /** How often in a row the page was too high again at once for the frame that it had asked for. */
  let pursuit = 0;
  let later: ReturnType<typeof setTimeout> | undefined;
  addEventListener("resize", () => (pursuit = naturalHeight() > innerHeight ? pursuit + 1 : 0));

  /** A page can be made higher than its frame, whatever that is: after a few steps it is no longer followed. */
  function measure(isPatient = false) {
    const natural = naturalHeight();
    if (natural <= 0 || natural === height) return;
    if (natural > height && pursuit >= 4 && !isPatient) {
      clearTimeout(later);
      if (pursuit < 6) later = setTimeout(() => measure(true), 400);
      return;
    }
    height = natural;
    tell("resize", { height });
  }
  addEventListener("DOMContentLoaded", () => {
    tell("ready");
    const sizes = new ResizeObserver(() => measure());
    sizes.observe(document.documentElement);
    sizes.observe(document.body);
    let soon: ReturnType<typeof setTimeout> | undefined;
    const changes = new MutationObserver(() => (soon ??= setTimeout(() => measure((soon = undefined)), 200)));
    changes.observe(document.body, { childList: true, subtree: true, attributeFilter: ["style", "class"] });
    measure();
  });
});
