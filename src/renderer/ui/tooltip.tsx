import { Slot } from "radix-ui";
import {
  useEffect,
  useEffectEvent,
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
const WATCH_MS = 100;
const MOVED_PX = 4;
let lastShownAt = -Infinity;

interface TooltipProps {
  /** Without it the tooltip shows the element's own text, and only where that does not fit. */
  text?: string;
  side?: Side;
  /** Where something else tells more about the same element. */
  isDisabled?: boolean;
  /** One element that takes a ref and event handlers. */
  children: ReactElement<{ "aria-label"?: string }>;
}

/** A short word on what lies under the pointer or has the focus. */
export function Tooltip({ text, side = "top", isDisabled, children }: TooltipProps) {
  const [shown, setShown] = useState<{ text: string; anchor: Element } | null>(null);
  const wait = useRef<number>(undefined);

  function hide() {
    clearTimeout(wait.current);
    setShown(null);
  }
  function show(anchor: Element, delay: number) {
    clearTimeout(wait.current);
    wait.current = window.setTimeout(() => {
      const shownText = text ?? cutText(anchor);
      if (shownText) setShown({ text: shownText, anchor });
    }, delay);
  }
  useEffect(() => () => clearTimeout(wait.current), []);

  return (
    <>
      <Slot.Root
        aria-description={besideLabel(text, children.props["aria-label"]) || undefined}
        onPointerEnter={({ pointerType, currentTarget }: PointerEvent) => {
          if (pointerType === "touch") return;
          show(currentTarget, performance.now() - lastShownAt < stillReadingMs ? 0 : delayMs);
        }}
        onPointerLeave={hide}
        onPointerDown={hide}
        onFocus={({ currentTarget }: FocusEvent) =>
          currentTarget.matches(":focus-visible") && show(currentTarget, delayMs)
        }
        onBlur={hide}
      >
        {children}
      </Slot.Root>
      {shown && !isDisabled && <Bubble side={side} {...shown} onLeave={hide} />}
    </>
  );
}

const wordsOf = (text: string) => text.replaceAll(/[\p{P}\s]/gu, "");

/** Who listens has heard the label, and only needs what the tooltip says beside it: the keys, for example. */
function besideLabel(text = "", label = ""): string {
  const said = wordsOf(label);
  const parts = text.split(/\n|\s*(?=[(（])/);
  return parts.filter((part) => !said.includes(wordsOf(part))).join(" ");
}

function cutText(element: Element): string | null | undefined {
  const lines = element.matches(".one-line") ? [element] : [...element.querySelectorAll(".one-line")];
  const cut = lines.find(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth);
  return (cut?.closest("[data-whole-text]") ?? cut)?.textContent;
}

interface BubbleProps {
  text: string;
  side: Side;
  anchor: Element;
  onLeave(): void;
}

function Bubble({ text, side, anchor, onLeave }: BubbleProps) {
  const hide = useEffectEvent(onLeave);

  useEffect(() => {
    const end = new AbortController();
    const options = { capture: true, passive: true, signal: end.signal };
    for (const name of ["scroll", "keydown", "blur", "resize"]) window.addEventListener(name, () => hide(), options);
    // What it speaks of can go from under a pointer that rests: a list gets a new row, a panel closes.
    const { x, y } = anchor.getBoundingClientRect();
    const watch = setInterval(() => {
      const now = anchor.getBoundingClientRect();
      if (!anchor.checkVisibility() || Math.hypot(now.x - x, now.y - y) > MOVED_PX) hide();
    }, WATCH_MS);
    return () => {
      clearInterval(watch);
      lastShownAt = performance.now();
      end.abort();
    };
  }, [anchor]);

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
      role="tooltip"
      className="pointer-events-none fixed top-0 left-0 z-60 w-max max-w-80 animate-appear rounded-sm bg-tooltip px-2 py-1 text-caption wrap-anywhere whitespace-pre-line text-tooltip-foreground shadow-floating"
    >
      {text}
    </div>,
    document.body,
  );
}
