import {
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type DOMAttributes,
  type ReactNode,
  type SyntheticEvent,
} from "react";
import { createPortal } from "react-dom";
import { floatingSurface } from "./floating";
import { createHoverIntent, type HoverIntent, type ShownPanel } from "./hover-intent";
import { placeBeside, type Side } from "./place-beside";

export interface HoverPanelOptions {
  /** What it is about, for screen readers. */
  label: string;
  side: Side;
  openDelayMs?: number;
  isDisabled?: boolean;
  /** The pointer goes through it, to what else there is to look at. */
  isPassive?: boolean;
}

/**
 * Tells more about what the pointer or the focus rests on; `content` is drawn only meanwhile and holds no controls.
 * Spread `anchor` over that element, or tell `hover` yourself where there are many, and draw `panel`.
 */
export function useHoverPanel(options: HoverPanelOptions, content: ReactNode) {
  const { label, side, openDelayMs = 600, isDisabled = false, isPassive } = options;
  const [shown, setShown] = useState<ShownPanel | null>(null);
  const [hover] = useState(() => createHoverIntent(openDelayMs, setShown));
  useEffect(() => hover.close, [hover, isDisabled]);

  const panel = shown && content && !isDisabled && (
    <Panel label={label} side={side} isPassive={isPassive} hover={hover} {...shown}>
      {content}
    </Panel>
  );
  return { hover, panel, isDisabled, anchor: isDisabled ? {} : anchorHandlers(hover) };
}

export type AnchorHandlers = DOMAttributes<HTMLElement>;

/** One panel for many things: spread `anchorOf(thing)` over the element of each. It stays the same function. */
export function useSharedHoverPanel<Thing extends object>(
  options: HoverPanelOptions,
  draw: (thing: Thing) => ReactNode,
) {
  const [thing, setThing] = useState<Thing | null>(null);
  const { hover, panel } = useHoverPanel(options, thing && draw(thing));
  const [anchorOf] = useState(() => (about: Thing) => anchorHandlers(hover, () => setThing(about)));
  return { anchorOf, panel };
}

function anchorHandlers(hover: HoverIntent, onWanted = () => {}): AnchorHandlers {
  // React also brings here what happens in the menus of the anchor.
  const isInside = ({ currentTarget, target }: SyntheticEvent) => currentTarget.contains(target as Node);
  function anchorOf({ currentTarget }: SyntheticEvent) {
    onWanted();
    return () => (currentTarget.isConnected ? currentTarget.getBoundingClientRect() : undefined);
  }
  return {
    // Not when it enters: a list that moves under a resting pointer tells that too, and nobody has asked for a look then.
    onPointerMove: (event) => event.pointerType !== "touch" && isInside(event) && hover.move(anchorOf(event), event),
    onPointerLeave: (event) => event.pointerType !== "touch" && hover.leave(),
    onPointerDownCapture: hover.dismiss,
    // Only a key that has brought the focus here is let go here.
    onKeyUp: (event) => /^(Arrow|Tab$)/.test(event.key) && isInside(event) && hover.focus(anchorOf(event)),
    onKeyDownCapture: hover.dismiss,
    onBlur: hover.dismiss,
    // A long press would open the context menu as well.
    onPointerDown: (event) => event.pointerType === "touch" && event.preventDefault(),
    onContextMenu: (event) => (event.nativeEvent as PointerEvent).pointerType === "touch" && event.preventDefault(),
    onTouchStart: (event) => hover.touchStart(anchorOf(event), event.touches[0]!),
    onTouchMove: (event) => hover.touchMove(event.touches[0]!),
    onTouchEnd: (event) => hover.touchEnd() && event.preventDefault(),
    onTouchCancel: hover.touchEnd,
  };
}

interface PanelProps extends ShownPanel, Pick<HoverPanelOptions, "label" | "side" | "isPassive"> {
  hover: HoverIntent;
  children: ReactNode;
}

const keepToItself = (event: SyntheticEvent) => event.stopPropagation();

function Panel({ label, side, isPassive, hover, findAnchor, isLeaving, children }: PanelProps) {
  const element = useRef<HTMLElement>(null);

  useLayoutEffect(() => {
    const panel = element.current!;
    function place() {
      const edges = findAnchor();
      if (!edges) return hover.close();
      const size = { width: panel.offsetWidth, height: panel.offsetHeight };
      const room = { width: window.innerWidth, height: window.innerHeight };
      const beside = placeBeside(edges, size, room, side);
      // In a narrow window it would lie on what it is about.
      const covers = side !== "top" && beside.left < edges.right && beside.left + size.width > edges.left;
      const { left, top } = covers ? placeBeside(edges, size, room, "bottom") : beside;
      Object.assign(panel.style, { left: `${left}px`, top: `${top}px` });
    }
    const sizes = new ResizeObserver(place);
    sizes.observe(panel);
    const end = new AbortController();
    const options = { capture: true, passive: true, signal: end.signal };
    window.addEventListener("resize", place, options);
    window.addEventListener("scroll", place, options);
    window.addEventListener("pointerdown", hover.dismiss, options);
    window.addEventListener("keydown", ({ key }) => key === "Escape" && hover.dismiss(), options);
    window.addEventListener("wheel", ({ target }) => panel.contains(target as Node) || hover.dismiss(), options);
    window.addEventListener("blur", hover.dismiss, { signal: end.signal });
    return () => {
      sizes.disconnect();
      end.abort();
    };
  }, [findAnchor, side, hover]);

  return createPortal(
    <aside
      ref={element}
      aria-label={label}
      data-state={isLeaving ? "closed" : "open"}
      onPointerEnter={hover.enterPanel}
      onPointerLeave={hover.leave}
      // React would pass these on to the anchor, and a dialog would take the wheel for its own.
      onPointerDown={keepToItself}
      onClick={keepToItself}
      onContextMenu={keepToItself}
      onWheel={keepToItself}
      onTouchStart={keepToItself}
      onTouchMove={keepToItself}
      onTouchEnd={keepToItself}
      className={`${floatingSurface} ${isPassive ? "pointer-events-none" : "pointer-events-auto"} fixed flex max-h-[max(120px,min(420px,100vh-16px))] w-80 flex-col overflow-hidden data-[state=closed]:animate-leave`}
    >
      {children}
    </aside>,
    document.body,
  );
}
