import { Slot } from "radix-ui";
import {
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
  type FocusEvent,
  type PointerEvent,
  type ReactElement,
} from "react";
import { createPortal } from "react-dom";
import { placeBeside, type Side } from "./place-beside";

const delayMs = 200;
/** Whoever has just read one tooltip and moves on to the next button does not wait again. */
const stillReadingMs = 300;
let lastShownAt = -Infinity;

interface TooltipProps {
  text: string;
  side?: Side;
  /** Only while the text of the element does not fit, so that the tooltip shows all of it. */
  onlyWhenCut?: boolean;
  /** One element that takes a ref and event handlers. */
  children: ReactElement<{ "aria-label"?: string }>;
}

/** A short word on what lies under the pointer or has the focus. */
export function Tooltip({ text, side = "top", onlyWhenCut = false, children }: TooltipProps) {
  const id = useId();
  const [anchor, setAnchor] = useState<Element | null>(null);
  const wait = useRef<number>(undefined);

  function hide() {
    clearTimeout(wait.current);
    setAnchor(null);
  }
  function show(element: Element, delay: number) {
    if (onlyWhenCut && !isCut(element)) return;
    clearTimeout(wait.current);
    wait.current = window.setTimeout(() => setAnchor(element), delay);
  }
  useEffect(() => () => clearTimeout(wait.current), []);

  // A label that says the same needs no description beside it.
  const describes = anchor !== null && children.props["aria-label"] !== text && !onlyWhenCut;
  return (
    <>
      <Slot.Root
        {...(describes && { "aria-describedby": id })}
        onPointerEnter={({ pointerType, currentTarget }: PointerEvent) => {
          if (pointerType === "touch") return;
          show(currentTarget, performance.now() - lastShownAt < stillReadingMs ? 0 : delayMs);
        }}
        onPointerLeave={hide}
        onPointerDown={hide}
        onFocus={({ currentTarget }: FocusEvent) => currentTarget.matches(":focus-visible") && show(currentTarget, 0)}
        onBlur={hide}
      >
        {children}
      </Slot.Root>
      {anchor && <Bubble id={id} text={text} side={side} anchor={anchor} onLeave={hide} />}
    </>
  );
}

function isCut(element: Element): boolean {
  return [element, ...element.querySelectorAll("*")].some(
    ({ scrollWidth, clientWidth }) => scrollWidth > clientWidth && clientWidth > 0,
  );
}

interface BubbleProps {
  id: string;
  text: string;
  side: Side;
  anchor: Element;
  onLeave(): void;
}

function Bubble({ id, text, side, anchor, onLeave }: BubbleProps) {
  const hide = useEffectEvent(onLeave);

  useEffect(() => {
    const end = new AbortController();
    const options = { capture: true, passive: true, signal: end.signal };
    for (const name of ["scroll", "keydown", "blur", "resize"]) window.addEventListener(name, () => hide(), options);
    return () => {
      lastShownAt = performance.now();
      end.abort();
    };
  }, []);

  function place(bubble: HTMLElement | null) {
    if (!bubble) return;
    const { offsetWidth: width, offsetHeight: height } = bubble;
    const room = { width: window.innerWidth, height: window.innerHeight };
    const { left, top } = placeBeside(anchor.getBoundingClientRect(), { width, height }, room, side);
    bubble.style.translate = `${left}px ${top}px`;
  }

  return createPortal(
    <div
      ref={place}
      id={id}
      role="tooltip"
      className="pointer-events-none fixed top-0 left-0 z-60 w-max max-w-80 animate-appear rounded-sm bg-tooltip px-2 py-1 text-caption wrap-anywhere whitespace-pre-line text-tooltip-foreground shadow-floating"
    >
      {text}
    </div>,
    document.body,
  );
}
